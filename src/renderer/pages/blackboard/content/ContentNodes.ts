import { h, type FunctionalComponent, type VNodeChild } from "vue";
import { emojiPicture } from "@/common/emoji";
import type { ContentHost } from "@/renderer/pages/blackboard/content/contentHost";
import type { ContentNode } from "@/renderer/pages/blackboard/content/contentNode";

type Props = { readonly nodes: readonly ContentNode[]; readonly host: ContentHost; readonly everyone: string };

/** The attributes tell whoever copies a post what each piece of it is. */
function draw(node: ContentNode, props: Props): VNodeChild {
  if (typeof node === "string") return node;
  const { host } = props;
  const drawAll = (nodes: readonly ContentNode[]): VNodeChild[] => nodes.map((child) => draw(child, props));
  switch (node.kind) {
    case "element": {
      const look = { start: node.start, style: node.align && { textAlign: node.align } };
      return h(node.tag, look, drawAll(node.children));
    }
    case "comment":
      return h("span", { class: "comment" }, node.text);
    case "link": {
      const open = (event: Event): void => {
        event.preventDefault();
        host.openLink(node.url);
      };
      return h("a", { tagtype: 2, href: node.url, onClick: open, onAuxclick: open }, drawAll(node.children));
    }
    case "mention": {
      const isMe = node.vid === "0" || node.vid === host.me;
      const name = node.vid === "0" ? props.everyone : node.name || host.findName(node.vid) || "";
      const look = { tagtype: 3, vid: node.vid, class: isMe ? "greenmention" : "mention" };
      return h("span", { ...look, ...(node.vid !== "0" && asButton(() => host.viewProfile(node.vid))) }, `@${name}`);
    }
    case "emoji": {
      const { shortcut } = node.emoji;
      return h("img", { src: emojiPicture(node.emoji), title: shortcut, alt: shortcut, width: 19, height: 19, draggable: false });
    }
    case "board":
      return h(
        "span",
        { tagtype: 4, blackid: node.id, class: "blackboard", ...asButton(() => host.openBoard(node.id)) },
        `#${node.name}`,
      );
  }
}

/** By pointer and by keyboard. */
const asButton = (act: () => void): object => ({
  role: "link",
  tabindex: 0,
  onClick: act,
  onKeydown: (event: KeyboardEvent) => event.key === "Enter" && act(),
});

/** Draws what a post shows. Nothing here goes through HTML text. */
export const ContentNodes: FunctionalComponent<Props> = (props) => props.nodes.map((node) => draw(node, props));
ContentNodes.props = ["nodes", "host", "everyone"];
