import type { Desktop } from "@/desktop/types";
import type { EventCenter } from "@/main/lib/shellEvents";
import type { ShellModule } from "@/main/lib/ShellModule";
import { BaseWindowController, faceId } from "@/main/windows/BaseWindowController";

/** The windows of online documents, and the one that lists them. */
export class LettrioWindowController extends BaseWindowController implements ShellModule<"LettrioWindowController"> {
  constructor({ desktop, events }: { readonly desktop: Desktop; readonly events: EventCenter }) {
    super(faceId.docs, desktop, events);
  }
}
