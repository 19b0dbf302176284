import type { TextKind } from "@/common/wire/documents";
import type { Page } from "../drive/pages";

/** Outside the program there is no bridge: whoever is not signed in there sees an empty page. */
const script = `
  const bridge = globalThis.DocPreloadBridge;
  const query = new URLSearchParams(location.search);
  const show = async () => {
    const reply = await fetch("/cgi-bin/doc/scrivo/getcontent?type=0&" + query);
    const { head, body } = await reply.json();
    const [{ bytes_text: text, bytes_name: name }] = head.ret === 0 ? body.sdk_rsp.msg_atext : [{ bytes_text: "", bytes_name: "" }];
    document.title = document.getElementById("header").textContent = name;
    document.getElementById("content-container").innerText = text;
    bridge?.hideLoading();
    bridge?.reportInitTime();
  };
  if (!query.get("docid")) globalThis.ScrivoAPI_Ready2Render = true;
  else if (bridge) void bridge.docLogin(show, () => bridge.hideLoading());
  else void show();`;

/** One text for all documents of a kind. */
export const drawEditor = (kind: TextKind): Page => ({
  contentType: "text/html; charset=utf-8",
  content: `<!doctype html><html lang="zh-CN"><meta charset="utf-8"><title></title>
    <style>body { margin: 0; font: 15px/26px sans-serif } #header { padding: 8px 24px; border-bottom: 1px solid #ddd }
      #content-container { max-width: 640px; margin: 24px auto; min-height: 400px; outline: 0 }</style>
    <header id="header"></header><main id="content-container" class="${kind}" contenteditable="true"></main>
    <script>${script}</script></html>`,
});
