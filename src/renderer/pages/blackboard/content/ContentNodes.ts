/*
 * Draws parsed content nodes as Vue virtual nodes, walking down the tree: draw handles one node,
 * and drawAll takes it through the children of elements and links. Strings are passed on as text,
 * so markup that somebody typed shows just as typed. Names, and what a click does, come from the
 * content host, which is asked at each drawing; a name that becomes known later thus replaces an
 * empty one.
 */
import { defineComponent, h, type VNodeChild } from "vue";
import { emojiPicture } from "@/common/emoji";
import { useI18n } from "@/renderer/i18n/i18n";
import type { ContentNode } from "@/renderer/pages/blackboard/content/contentNode";
import { useContentHost } from "@/renderer/pages/blackboard/content/useContentHost";

/** For the pointer and for the keyboard. */
const asLink = (follow: (event: Event) => void): object => ({
  role: "link",
  tabindex: 0,
  onClick: follow,
  onKeydown: (event: KeyboardEvent) => event.key === "Enter" && follow(event),
});

/** Draws what a post shows. Nothing here goes through HTML text. The attributes tell whoever copies a post what each piece of it is. */
export default defineComponent(
  (props: { readonly nodes: readonly ContentNode[] }) => {
    const host = useContentHost();
    const { translate } = useI18n();

    const drawAll = (all: readonly ContentNode[]): VNodeChild[] => all.map(draw);

    function draw(node: ContentNode): VNodeChild {
      if (typeof node === "string") return node;
      switch (node.kind) {
        case "element": {
          const { tag, start, mark, align } = node;
          // A mark wins over an alignment. JSON.stringify puts it in the quotes that a CSS string
          // needs: "3." gives the list style "3. " and the value "3", while "-" has no digits and
          // so gets no value.
          const look = mark ? { listStyleType: JSON.stringify(`${mark} `) } : align && { textAlign: align };
          return h(tag, { start, value: mark?.match(/^\d+/)?.[0], "data-mark": mark, style: look }, drawAll(node.children));
        }
        case "comment":
          return h("span", { class: "comment" }, node.text);
        case "link": {
          // The address stays in `href` for copying, but the host alone decides how it opens;
          // without preventDefault the window would follow it too.
          const open = (event: Event): void => {
            event.preventDefault();
            host.openLink(node.url);
          };
          return h(
            "a",
            { tagtype: 2, href: node.url, onClick: open },
            node.children.length > 0 ? drawAll(node.children) : node.url,
          );
        }
        case "mention": {
          const { vid } = node;
          // "0" stands for everybody and has no profile to open. An empty name counts as none,
          // hence `||`.
          const name = vid === "0" ? translate("所有人") : node.name || host.nameOf(vid);
          const look = { tagtype: 3, vid, class: host.isMe(vid) ? "greenmention" : "mention" };
          return h(
            "span",
            { ...look, ...(vid !== "0" && host.hasProfiles() && asLink((event) => host.viewProfile(vid, event))) },
            `@${name}`,
          );
        }
        case "botMention": {
          const look = { tagtype: 1, value: node.name, class: "mention" };
          return h(
            "span",
            { ...look, ...(host.hasProfiles() && asLink((event) => host.viewProfile(node.vid, event))) },
            node.name,
          );
        }
        case "emoji": {
          const { shortcut } = node.emoji;
          return h("img", { src: emojiPicture(node.emoji), title: shortcut, alt: shortcut, width: 19, height: 19 });
        }
        case "board": {
          const look = { tagtype: 4, blackid: node.id, class: "blackboard" };
          return h("span", { ...look, ...asLink(() => host.openBoard(node.id)) }, `#${node.name}`);
        }
      }
    }

    return () => drawAll(props.nodes);
  },
  { props: ["nodes"] },
);
