import { getAttribute, setAttribute } from "fs-xattr";

const reported = "user.com.quorvane.nimbra.reported";

/** Marks that travel with a file, whatever it is called and wherever it is moved. */
export const ExtendedAttributeHelper = {
  /** Whether a crash dump has been sent. */
  async isReported(path: string): Promise<boolean> {
    return getAttribute(path, reported).then(
      () => true,
      () => false, // no mark, or a volume that keeps none
    );
  },

  /** Fails where the volume keeps no marks: the dump would be sent again and again. */
  async setReported(path: string): Promise<void> {
    await setAttribute(path, reported, "true");
  },
};
