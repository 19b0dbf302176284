import type { DocCookieKind, DocCookies } from "@/common/contract/documentWindows";
import { DocumentWindows } from "@/main/faces/lettrio/DocumentWindows";
import type { ShellModule } from "@/main/lib/ShellModule";

/** The windows of online documents, and the one that lists them. */
export class LettrioWindowController extends DocumentWindows implements ShellModule<"LettrioWindowController"> {
  setDocCookies(kind?: DocCookieKind): Promise<DocCookies | undefined> {
    return this.needs.session.setDocCookies(kind);
  }

  closeDocWindow(documentId: string): void {
    this.getWindowByBizId(documentId)?.close();
  }

  foucsDocWindow(documentId: string): void {
    this.getWindowByBizId(documentId)?.focus();
  }
}
