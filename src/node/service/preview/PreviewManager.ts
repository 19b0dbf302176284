import { createHash, randomUUID } from "node:crypto";
import { lstat, mkdir, readdir, rename, rm, writeFile } from "node:fs/promises";
import { userInfo } from "node:os";
import { basename, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import type { ServiceOf } from "@/common/contract/calls";
import type { AdminServerAddress } from "@/common/contract/restManager";
import { Logger } from "@/common/logsink";
import { previewImageFile } from "@/common/node/previewImageFile";
import { previewPageFolders } from "@/common/node/previewPageFolders";
import { Vorlix_FromType } from "@/common/wire/documents";
import { diskpreview, Vorlix_ConvertReq, Vorlix_PreviewReq, type Vorlix_PreviewRsp } from "@/node/model/logic_model/diskpreview";
import type { FileUtils } from "@/node/service/disk/FileUtils";
import type { SignIn } from "@/node/service/login/SignIn";

type Service = ServiceOf<"PreviewManager">;
type FileContent = Parameters<Service["preview"]>[0];

const mostImageBytes = 1000 * 1024 ** 2;
const largeImageBytes = 5 * 1024 ** 2;
const mostPageBytes = 500 * 1024 ** 2;
/** What the names of pages begin with that a password has opened. */
const openedPage = "opened_";
const openedForMs = 60_000;

/** Shows files that have no copy here: as pages that the server makes of them, and as pictures that the shell fetches. */
export class PreviewManager implements Service {
  private readonly log = new Logger("node/service/PreviewManager");
  /** Pages that a password has opened a moment ago: a window may be about to show them. */
  private readonly opened = new Set<string>();

  constructor(
    private readonly signIn: Pick<SignIn, "rest" | "identity">,
    private readonly disk: Pick<FileUtils, "exists" | "getDownloadTempdDir" | "ensureDownloadTempDir">,
    private readonly getServer: () => Promise<AdminServerAddress>,
  ) {}

  /** A version never changes, so its page is made once. What a password has opened is kept for nobody else. */
  async preview({ password = "", ...content }: FileContent & { readonly password?: string }): Promise<string> {
    this.log.info("begin preview");
    const folder = await this.getLocalHtmlPath();
    if (password) {
      const page = join(folder, `${openedPage}${randomUUID()}.html`);
      if (!(await this.noteFailure(this.fetchPage(content, page, password)))) return "";
      this.opened.add(page);
      // The window may close before it has shown it. What is left even so goes with the next sign-in.
      const forget = (): void => {
        this.opened.delete(page);
        rm(page, { force: true }).catch(() => {});
      };
      setTimeout(forget, openedForMs).unref();
      return pathToFileURL(page).href;
    }
    const page = join(folder, `preview_${this.getPreviewFileStoreId(content.storeId)}.html`);
    const isKnown = await this.disk.exists(page);
    this.log.info(`preview previewFilePath = ${page} isPreviewFilePathExist = ${isKnown}`);
    if (!isKnown && !(await this.noteFailure(this.fetchPage(content, page)))) return "";
    return pathToFileURL(page).href;
  }

  async forgetPage(address: string): Promise<void> {
    const name = basename(fileURLToPath(address));
    if (name.startsWith(openedPage)) await rm(join(await this.getLocalHtmlPath(), name), { force: true });
  }

  /** The page is shown like one of the company's own: no other server's is. */
  async convert(content: FileContent): Promise<{ readonly url?: string }> {
    this.log.info("begin convert");
    const request = new Vorlix_ConvertReq(this.name(content));
    const reply: object = await this.noteFailure(diskpreview.convert(this.signIn.rest, request));
    const { url: given } = reply as { readonly url?: string };
    if (!given) return reply;
    const { url: server } = await this.getServer();
    const url = new URL(given, server);
    if (url.origin !== new URL(server).origin) throw new Error(`the server names a page of another one, ${url.origin}`);
    return { ...reply, url: url.href };
  }

  /** Ours alone: where another user of this machine has taken the usual one, a folder beside it. */
  async getLocalHtmlPath(): Promise<string> {
    const folders = previewPageFolders();
    for (const folder of folders) {
      await this.ensureFolder(folder).catch(this.noted("getCorpTmpDirectory ensureDir corpLocalPath=", folder));
      if ((await lstat(folder)).uid === userInfo().uid) return folder;
    }
    throw new Error(`${folders.at(-1)} belongs to somebody else`);
  }

  /** Not while the drive folder is away: what is made in its place would be in its way. */
  async getLocalImagePath(): Promise<string> {
    const { imageFolder, disk } = this;
    await disk
      .ensureDownloadTempDir()
      .then(() => this.ensureFolder(imageFolder))
      .catch(this.noted("getLocalImagePath ensureDir downloadImageTempDir=", imageFolder));
    return imageFolder;
  }

  async getDownloadImagePath(storeId: string, fileName: string): Promise<string> {
    const path = previewImageFile(await this.getLocalImagePath(), storeId, fileName);
    const isExist = await this.disk.exists(path);
    this.log.info(`getDownloadImagePath imagePath = ${path} isExist = ${isExist}`);
    return isExist ? path : "";
  }

  getPreviewFileStoreId(storeId: string): string {
    return createHash("md5").update(storeId).digest("hex");
  }

  /** Takes the large pictures away when all together have become too many. */
  async removeLocalImage(): Promise<void> {
    try {
      const paths = (await readdir(this.imageFolder)).map((name) => join(this.imageFolder, name));
      const images = await Promise.all(paths.map(async (path) => ({ path, size: (await lstat(path)).size })));
      const totalBytes = images.reduce((total, { size }) => total + size, 0);
      this.log.info(`getLocalImagePath fileDirSize=${totalBytes}`);
      if (totalBytes <= mostImageBytes) return;
      for (const { path, size } of images) if (size > largeImageBytes) await rm(path, { recursive: true, force: true });
    } catch (error) {
      const isUnused = (error as NodeJS.ErrnoException).code === "ENOENT"; // no picture was ever kept
      if (!isUnused) this.log.warn("removeLocalImage error = ", error);
    }
  }

  /** Takes the oldest pages away until the others are few enough, and those that a password has opened in an earlier run. */
  async removeOldPages(): Promise<void> {
    try {
      const folder = await this.getLocalHtmlPath();
      const paths = (await readdir(folder)).map((name) => join(folder, name));
      const pages = await Promise.all(paths.map(async (path) => ({ path, facts: await lstat(path) })));
      let leftBytes = mostPageBytes;
      for (const { path, facts } of pages.sort((one, other) => other.facts.mtimeMs - one.facts.mtimeMs)) {
        leftBytes -= facts.size;
        const isLeft = basename(path).startsWith(openedPage) && !this.opened.has(path);
        if (leftBytes < 0 || isLeft) await rm(path, { force: true });
      }
    } catch (error) {
      this.log.warn("removeOldPages error = ", error);
    }
  }

  private get imageFolder(): string {
    return join(this.disk.getDownloadTempdDir(), ".ImageTmp");
  }

  /** False when the server can't make one. */
  private async fetchPage(content: FileContent, page: string, password = ""): Promise<boolean> {
    const reply = await diskpreview.preview(this.signIn.rest, new Vorlix_PreviewReq({ ...this.name(content), password }));
    const { data } = (reply as { readonly body?: Partial<Vorlix_PreviewRsp> } | undefined)?.body ?? {};
    if (!data) return false;
    const draft = `${page}.${randomUUID()}`; // half a page would be shown for good
    try {
      await writeFile(draft, data, { mode: 0o600 });
      await rename(draft, page);
    } catch (error) {
      await rm(draft, { force: true });
      throw error;
    }
    return true;
  }

  private name({ fileId: file_id, storeId: store_id }: FileContent) {
    return { from: Vorlix_FromType.kPc, ...this.signIn.identity, file_id, store_id };
  }

  private async noteFailure<Answer>(answer: Promise<Answer>): Promise<Answer> {
    try {
      return await answer;
    } catch (error) {
      this.log.error("getConfig error", error);
      throw error;
    }
  }

  /** Others who use this machine are not to read what is in it. */
  private async ensureFolder(folder: string): Promise<void> {
    await mkdir(folder, { recursive: true, mode: 0o700 });
  }

  /** Whoever uses the folder tells what is wrong. */
  private noted(failure: string, folder: string) {
    return (error: unknown): void => this.log.error(failure, folder, error);
  }
}
