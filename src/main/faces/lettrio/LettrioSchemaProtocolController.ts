import type { WantedDocument } from "@/common/contract/documentWindows";
import type { AppWindow } from "@/desktop/types";
import type { DocumentWindows } from "@/main/faces/lettrio/DocumentWindows";
import type { ShellModule } from "@/main/lib/ShellModule";

/** Every road to a document ends here. */
export class LettrioSchemaProtocolController implements ShellModule<"LettrioSchemaProtocolController"> {
  constructor(private readonly windows: Pick<DocumentWindows, "openLettrioWindow">) {}

  openlettrio({ id, url, name }: WantedDocument): Promise<AppWindow | undefined> {
    return this.windows.openLettrioWindow(url, { id, name });
  }
}
