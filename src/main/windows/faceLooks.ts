import { fileURLToPath } from "node:url";
import { entryFile } from "@/common/entryFile";
import { faceId } from "@/main/windows/BaseWindowController";

const iconFile = (name: string): string => fileURLToPath(new URL(`../pages/${name}`, entryFile("_")));

/** As what each face shows itself in taskbar and window list. */
export const faceLooks = {
  drive: { appId: faceId.drive, icon: iconFile("nimbra.svg"), title: "Nimbra" },
  docs: { appId: faceId.docs, icon: iconFile("lettrio.svg"), title: "Lettrio" },
  boards: { appId: faceId.boards, icon: iconFile("dez.svg"), title: "dez" },
} as const;
