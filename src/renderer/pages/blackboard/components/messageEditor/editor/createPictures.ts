import { computed, shallowRef, type ShallowRef } from "vue";
import { boardPaths, boardPictureFolders } from "@/common/wire/boards";
import type { Messages } from "@/renderer/components/overlay/messages";
import { isPictureName, lastPart } from "@/renderer/pages/blackboard/components/messageEditor/editor/pictureNames";
import { newToken } from "@/renderer/pages/blackboard/components/messageEditor/editor/sendMessage";
import type { InputPicture } from "@/renderer/pages/blackboard/components/messageEditor/inputProps";
import { isTold } from "@/renderer/platform/api/frame";
import { Logger } from "@/renderer/platform/Logger";
import type { Platform } from "@/renderer/platform/platform";
import { measurePicture } from "@/renderer/utils/measurePicture";
import { readBase64 } from "@/renderer/utils/readBase64";

type Picture = Omit<InputPicture, "file_id" | "url"> & {
  /** Where it is shown from. */
  readonly address: string;
  readonly url?: string;
  readonly path?: string;
  /** Without `file_id` it is on its way, or has failed. */
  readonly state: ShallowRef<{ readonly file_id?: string; readonly hasFailed?: boolean }>;
  way?: Promise<void>;
};

type Host = Pick<Platform, "Api" | "Logic" | "getGlobal"> & Pick<Messages, "toast">;
export type Pictures = ReturnType<typeof createPictures>;

export const mostPictures = 9;
const mostBytes = 10 * 2 ** 20;
const logger = new Logger("renderer/pages/blackboard/createPictures");

const hasArrived = ({ state }: Picture): boolean => state.value.file_id !== undefined;

/** The pictures that go with a message. They go up as soon as they are added, also after its editor has gone. */
export function createPictures({ Api, Logic, getGlobal, toast }: Host, initial: readonly InputPicture[], hasCard: () => boolean) {
  const addressOf = (file_id: string): string =>
    `${Logic.serverBase}${boardPaths.downloadPic}?${new URLSearchParams({ file_id, auto_orient: "true" })}`;

  const stored = ({ file_id, ...picture }: InputPicture): Picture => ({
    ...picture,
    address: picture.url ?? addressOf(file_id),
    state: shallowRef({ file_id }),
  });
  const list = shallowRef<readonly Picture[]>(initial.map(stored));
  /** What the member has brought and is still being read: it may become pictures, text or a card. */
  const arrivals = new Set<Promise<void>>();
  let lostCount = 0;
  const tellFailure = (message: string): void => void toast({ type: "error", message });

  async function goUp({ path = "", state }: Picture): Promise<void> {
    state.value = {};
    try {
      const { file_id } = (await Api.uploadPic({ path })) ?? {};
      if (!file_id) throw new Error("the picture has got no id");
      state.value = { file_id };
    } catch (error) {
      logger.error("uploadPic error", error);
      state.value = { hasFailed: true };
    }
  }
  const start = (picture: Picture): void => void (picture.way = goUp(picture));

  /** How many more there may be; says so when there are too many. */
  function roomFor(wanted: number): number {
    if (hasCard()) {
      tellFailure("图片和文档不能同时发送");
      return 0;
    }
    const free = mostPictures - list.value.length;
    if (wanted > free) tellFailure("最多添加9张图片");
    return Math.min(wanted, free);
  }

  async function addContent(path: string, base64: string): Promise<void> {
    const address = `data:image/png;base64,${base64}`; // browsers look at the bytes alone
    const size = await measurePicture(address);
    if (list.value.length >= mostPictures) return;
    const picture: Picture = { file_name: lastPart(path), path, address, ...size, state: shallowRef({}) };
    list.value = [...list.value, picture];
    start(picture);
  }

  /** One after the other, so that they stay in their order. What can't be read says so and holds up none. */
  async function addEach<Item>(items: readonly Item[], read: (item: Item) => Promise<void>): Promise<void> {
    for (const item of items.slice(0, roomFor(items.length)))
      await read(item).catch((error: unknown) => {
        logger.error("a picture can't be added", error);
        lostCount++;
        if (!isTold(error)) tellFailure("上传图片失败，请重试");
      });
  }

  async function addPaths(paths: readonly string[]): Promise<void> {
    const pictures = paths.filter((path) => isPictureName(path));
    if (pictures.length < paths.length) tellFailure("仅支持图片");
    if (pictures.length > 0)
      await addEach(pictures, async (path) => addContent(path, (await Api.getBase64ByPath({ path })) ?? ""));
  }

  /** Also those that lie nowhere on the disk, such as a picture of the screen. */
  async function addFiles(files: readonly File[]): Promise<void> {
    const pictures = files.filter(({ type, name }) => type.startsWith("image/") || isPictureName(name));
    if (pictures.length < files.length) tellFailure("仅支持图片");
    const fitting = pictures.filter(({ size }) => size <= mostBytes);
    if (fitting.length < pictures.length) tellFailure("图片上传限制10M");
    if (fitting.length === 0) return;
    const paths = await window.desktop.filePaths(fitting);
    await addEach(
      fitting.map((file, at) => ({ file, path: paths[at] })),
      async ({ file, path }) => {
        const base64 = await readBase64(file);
        await addContent(path || (await writeDown(base64)), base64);
      },
    );
  }

  async function writeDown(base64: string): Promise<string> {
    const userData = await getGlobal("mainProcessModule").CommonController.getPath("userData");
    const path = `${userData}/${boardPictureFolders[1]}/${newToken()}.png`;
    return (await Api.writeFileBase64Str(path, base64)) || path;
  }

  return {
    list,
    /** Those that have arrived. */
    imglist: computed((): readonly InputPicture[] =>
      list.value.flatMap(({ state: { value }, file_name, width, height, url }) =>
        value.file_id ? [{ file_id: value.file_id, file_name, width, height, ...(url && { url }) }] : [],
      ),
    ),
    tiles: computed(() =>
      list.value.map(({ address: url, state: { value } }) => ({
        url,
        failed: value.hasFailed,
        ...(!value.file_id && !value.hasFailed && { progress: 25 }),
      })),
    ),
    addPaths,
    addFiles,
    /** Of another message: they are there already. */
    addStored: (pictures: readonly InputPicture[]): void => {
      if (pictures.length > 0) list.value = [...list.value, ...pictures.slice(0, roomFor(pictures.length)).map(stored)];
    },
    addScreen: (dataAddress: string): Promise<void> =>
      addEach([dataAddress.replace(/^[^,]*,/, "")], async (base64) => {
        if (base64.length * 0.75 > mostBytes) return tellFailure("图片上传限制10M");
        await addContent(await writeDown(base64), base64);
      }),
    remove: (at: number): void => void (list.value = list.value.filter((_one, index) => index !== at)),
    retry: (at: number): void => {
      const picture = list.value[at];
      if (picture) start(picture);
    },
    /** The message waits for it. Whoever brings it tells the member of a failure. */
    awaitArrival(bringing: Promise<void>): void {
      const noteLoss = (): void => {
        lostCount++;
      };
      const arrival = bringing.catch(noteLoss).finally(() => arrivals.delete(arrival));
      arrivals.add(arrival);
    },
    isSettled: (): boolean => arrivals.size === 0 && list.value.every(hasArrived),
    /** Whether all that the member has brought is there, once nothing is on its way. */
    async settled(): Promise<boolean> {
      const lostBefore = lostCount;
      while (arrivals.size > 0) await Promise.all(arrivals);
      for (const { way } of list.value) await way;
      return lostCount === lostBefore && list.value.every(hasArrived);
    },
  };
}
