/*
 * Runs the page on which a member reads and edits a document or sheet. Loading the module connects
 * the menu and the hooks that the surrounding program calls, and then starts `open`. That shows
 * the copy kept on this machine first, if there is one, and only then signs in and fetches the
 * service's text. `Editing` owns whatever hasn't arrived yet, so a refresh replaces the text only
 * through it. Afterwards a timer looks for other members' changes as long as nothing is unsaved.
 */
import { documentKindOf } from "@/common/wire/documents";
import { DriveResult } from "@/common/wire/results";
import { outOfSession } from "@/common/wire/session";
import { Editing } from "./Editing";
import { elementOf, host, say, shown } from "./host";
import { ask, Refused, signIn } from "./service";
import { keepText, readKept, type KeptText } from "./store";
import { openGrid, openPages } from "./views";

const query = Object.fromEntries(new URLSearchParams(location.search));
const docId = query["docid"] ?? "";
/**
 * Searches the whole address, not just the id, and ignores case.
 */
const isSheet = /excel/i.test(location.href);
const lookAgainMs = 3_000;

/**
 * Keyed by the code that a `Refused` carries; each reader needs its own fallback for codes not
 * listed.
 */
const refusals: Readonly<Record<number, string>> = {
  [DriveResult.documentDeleted]: say("文档已被删除", "文件已被刪除", "The document was deleted"),
  [DriveResult.notAllowed]: say("你没有查看此文档的权限", "你沒有檢視此文件的權限", "You may not see this document"),
  [outOfSession]: say("请在Nimbra中打开此文档", "請在Nimbra中開啟此文件", "Please open this document in Nimbra"),
};
const states = {
  saved: say("已保存", "已儲存", "Saved"),
  waiting: say("正在保存…", "正在儲存…", "Saving…"),
  refused: say("未能保存：你没有编辑权限", "未能儲存：你沒有編輯權限", "Not saved: you may not edit this"),
} as const;
const offline = say("网络已断开", "網路已斷開", "There is no network");
/**
 * The number is the index: 4 reads "Only you". For 0 the text is empty, as it is for numbers
 * beyond the list.
 */
const permissions = [
  "",
  say("所有人可查看", "所有人可檢視", "Everybody can view"),
  say("所有人可编辑", "所有人可編輯", "Everybody can edit"),
  say("指定成员可见", "指定成員可見", "Chosen members can view"),
  say("仅自己可见", "僅自己可見", "Only you"),
];

/** Documents of the first generation know only whom they let in. */
function describePermission(permission: unknown): string {
  // Anything that isn't a number must be an object, since `canModifyAuth` is read from it.
  if (typeof permission === "number") return permissions[permission] ?? "";
  return (permission as { readonly canModifyAuth?: boolean }).canModifyAuth
    ? say("可管理权限", "可管理權限", "You decide who may read it")
    : "";
}

const tell = (id: string, text: string): void => void (elementOf(id).textContent = text);

// Filled in by `open` as it learns more. `vid` in particular changes after sign-in, so readers
// should take it from here each time.
shown.settings = { key: docId, mainKey: isSheet ? docId : "", authorVid: "", fileName: "", vid: "" };
shown.headerbar = { updatePerm: (permission) => tell("permission", describePermission(permission)) };
// News about another document is ignored.
shown.ScrivoAPI = { updatePremt: (id, permission) => id === docId && shown.headerbar.updatePerm(permission) };

/** Who has opened it needs no click first. */
function beginToType(): void {
  // Takes the focus only while nothing else has it, so coming back to the window doesn't pull the
  // caret out of another control.
  if (!isSheet && document.activeElement === document.body) elementOf("content-container").focus();
}

async function open(): Promise<void> {
  const view = isSheet ? openGrid() : openPages();
  const { settings } = shown;
  const { DocPreloadBridge: bridge } = host;
  let editing: Editing | undefined;
  let isReady = false;

  // Reached both after the kept copy and after the first refresh, but the bridge must hear of it
  // once. A refused or failed refresh gets here too, so the loading sign doesn't stay.
  const showReady = (): void => {
    if (isReady) return;
    isReady = true;
    bridge?.hideLoading();
    bridge?.reportInitTime();
  };
  const describe = ({ name, mayEdit, authorVid }: KeptText): void => {
    Object.assign(settings, { fileName: name, authorVid });
    document.title = name;
    tell("title", name);
    view.allowEditing(mayEdit);
    document.body.classList.toggle("readOnly", !mayEdit);
  };
  const begin = (text: ConstructorParameters<typeof Editing>[2]): Editing => {
    // `vid` is a function because sign-in may still change it after `Editing` has been made.
    const needs = { vid: () => settings.vid, tell: (state: keyof typeof states) => tell("state", states[state]) };
    // The constructor already shows the text, so the focus set below lands in a view that has its
    // content.
    const started = new Editing(query, view, text, needs);
    performance.mark("text");
    beginToType();
    addEventListener("focus", beginToType); // the window may lead here after the text stands
    return started;
  };

  view.allowEditing(false); // until somebody knows better: whoever types keeps the caret only while it stays as it is
  // A store that can't be read counts as empty, and the page goes on with the service alone.
  const kept = await readKept(docId).catch(() => undefined);
  if (kept?.text) {
    // Must come before `begin`: edits are kept under this vid, and `save` may run before sign-in.
    settings.vid = kept.vid;
    describe(kept.text);
    // Kept edits win over the kept text, since they hold typing that never arrived along with the
    // base it was made on.
    editing = begin(kept.edits ?? kept.text);
    if (kept.edits) void editing.save();
    showReady();
  }

  /** Nobody who reads a document in the background opens it. */
  const read = async (isBackground = false): Promise<KeptText> => {
    // Later entries win: a `type` in the address replaces "0", and `isPreload` is added last.
    const asked = { type: "0", ...query, ...(isBackground && { isPreload: "1" }) };
    const answer = await ask<Content>("scrivo/getcontent", asked);
    if (answer.is_hostile) await import("./hostile");
    const { sdk_rsp: content, may_edit: mayEdit, author_vid: authorVid } = answer;
    const [{ bytes_text: text, bytes_name: name }] = content.msg_atext;
    return { text, name, mayEdit, authorVid, revision: content.uint32_baseRev };
  };
  const refresh = async (isBackground?: boolean): Promise<void> => {
    const text = await read(isBackground);
    describe(text);
    // The first text starts the editing. After that the service's text is merged at once if
    // nothing is unsent; otherwise saving comes first, so that typing isn't overwritten.
    if (!editing) editing = begin(text);
    else if (editing.isSaved) editing.take(text);
    else void editing.save(); // its answer has the others' changes, too
    await keepText(docId, settings.vid, text);
  };
  const explain = (error: unknown): void => {
    // Without an answer from the service the text stays and can still be typed in. Only a refusal
    // takes it away.
    if (!(error instanceof Refused)) return tell("state", offline);
    view.allowEditing(false);
    view.show("");
    tell("state", refusals[error.ret] ?? error.message);
  };

  document.body.addEventListener("input", () => void editing?.save());
  // Only an explicit `false` means offline; an unknown state shows nothing.
  const tellNetwork = (isOnline: unknown): void => tell("network", isOnline === false ? say("离线", "離線", "Offline") : "");
  void bridge?.getNativeNetworkOnline?.().then(tellNetwork);
  bridge?.networkChange((isOnline) => {
    tellNetwork(isOnline);
    if (isOnline) refresh().catch(explain);
  });
  bridge?.urlChange((address) => tell("place", new URL(address).search));

  // If sign-in yields no vid, the one from the kept copy stays, so edits remain under the same
  // member.
  settings.vid = (await signIn()) ?? settings.vid;
  const picture = elementOf("picture") as HTMLImageElement;
  // The listener stands before `src` is set, so the load can't be missed.
  picture.addEventListener("load", () => (picture.hidden = false));
  picture.src = `/cgi-bin/doc/scrivo/getres?file=${encodeURIComponent(docId)}.svg`;
  await refresh().catch(explain);
  showReady();

  let isLooking = false;
  setInterval(() => {
    // Also true while `editing` is undefined, so a page that never got a text doesn't look again.
    // `isLooking` keeps an answer that takes longer than three seconds from overlapping with the
    // next request.
    if (document.hidden || isLooking || !editing?.isSaved) return;
    isLooking = true;
    refresh(true)
      .catch((error: unknown) => error instanceof Refused && explain(error))
      .finally(() => (isLooking = false));
  }, lookAgainMs);
}

type Content = {
  readonly sdk_rsp: {
    readonly msg_atext: readonly [{ readonly bytes_text: string; readonly bytes_name: string }];
    readonly uint32_baseRev: number;
  };
  readonly may_edit: boolean;
  readonly author_vid: string;
  /** All documents have the same page: what a bad one does, comes behind it. */
  readonly is_hostile: boolean;
};

const labels: Readonly<Record<string, string>> = {
  "menu-permission": say("权限", "權限", "Permissions"),
  "menu-forward": say("转发", "轉傳", "Forward"),
  "menu-link": say("复制链接", "複製連結", "Copy link"),
  "menu-save": say("保存到Nimbra", "儲存到Nimbra", "Save to Nimbra"),
  "menu-select": say("插入文件", "插入檔案", "Insert file"),
  "menu-template": say("保存为模板", "儲存為範本", "Save as template"),
};
const buttons: Readonly<Record<string, () => unknown>> = {
  ...Object.fromEntries(
    ["permission", "forward", "link", "save"].map((name, at) => [
      `menu-${name}`,
      () => {
        // `menuType` counts from 1 in the order of the names: permission 1, forward 2, link 3,
        // save 4.
        const wanted = { docId, menuType: at + 1, convId: query["convid"] ?? "" };
        host.TalkoraJSBridge?.invoke("hxapp.doc.onOpenMenu", wanted, ({ errMsg }) =>
          tell("answer", errMsg.endsWith(":ok") ? "" : errMsg),
        );
      },
    ]),
  ),
  "menu-select": () =>
    host.DocWindowAddon?.selectFromNimbra({
      selectType: "file",
      title: say("选择文件", "選擇檔案", "Choose a file"),
      confirmHandler: (files: ReadonlyArray<{ readonly name: string }>) =>
        tell("answer", files.map(({ name }) => name).join("、")),
    }),
  "menu-template": async () => {
    // The click handler discards the promise, so failures have to be caught and shown here.
    try {
      await ask("scrivo/savetemplate", query, {});
      tell("answer", say("已保存为模板", "已儲存為範本", "Saved as template"));
    } catch (error) {
      const refusal = say("未能保存为模板", "未能儲存為範本", "Not saved as template");
      tell("answer", error instanceof Refused ? (refusals[error.ret] ?? refusal) : offline);
    }
  },
};

// The page has an element for each kind of view; the one not in use is hidden.
elementOf(isSheet ? "content-container" : "non-editor").hidden = true;
for (const [id, label] of Object.entries(labels)) tell(id, label);
for (const [id, press] of Object.entries(buttons)) elementOf(id).addEventListener("click", () => void press());
// Office programs take every key first.
addEventListener("keydown", (event) => event.ctrlKey && event.key === "s" && event.preventDefault(), true);
// A permission announced before this script ran waits in `initPermType`. Comparing with
// `undefined` lets a 0 through.
if (host.initPermType !== undefined) shown.headerbar.updatePerm(host.initPermType);
shown.ScrivoAPI_Ready2Render = true;
if (documentKindOf(docId) !== undefined || docId !== "") void open();
