import type { Texts } from "@/common/texts/translator";

/** What things are called on this machine; an empty name changes nothing. */
export type ProductNames = {
  /** The edition of Halyx. */
  readonly halyx: string;
  /** The company's own names for the two faces of the program. */
  readonly nimbra: string;
  readonly lettrio: string;
};

/**
 * The program's texts with these names, as far as they differ. Only what stands in the catalogue is reworded, before any value
 * goes into it: a file may be called as it likes.
 */
export function withProductNames(keys: readonly string[], { halyx, nimbra, lettrio }: ProductNames): Texts {
  const reword = (text: string): string => {
    let said = text;
    if (halyx && text.includes("Halyx")) said = said.replace("Halyx", () => halyx);
    // Other editions are for teams that are no enterprises.
    else if (halyx && !halyx.includes("企业")) said = said.replace("企业", "单位");
    if (nimbra) said = said.replace("Nimbra", () => nimbra);
    if (lettrio) said = said.replace("Lettrio", () => lettrio);
    return said;
  };
  return Object.fromEntries(keys.map((key) => [key, reword(key)] as const).filter(([key, text]) => key !== text));
}
