/*
 * Shows a board's header, footer and side panel with sample data, without its posts. Each entry
 * lays a few changes over one common board and gets its own store, router and task server, which
 * the components find by injection. So the samples can't disturb one another, and the pages run as
 * they do in their real window.
 */
import { createMemoryHistory, routeLocationKey, routerKey } from "vue-router";
import { defineComponent, h, provide, reactive, type Component } from "vue";
import type { BlackboardInfo } from "@/common/contract/boardRecords";
import BoardDetail from "@/renderer/pages/blackboard/board/BoardDetail.vue";
import BoardFooter from "@/renderer/pages/blackboard/board/BoardFooter.vue";
import BoardHeader from "@/renderer/pages/blackboard/board/BoardHeader.vue";
import BoardSetting from "@/renderer/pages/blackboard/board/BoardSetting.vue";
import { boardWindowKey, createBoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { createBoardRouter } from "@/renderer/pages/blackboard/router";
import { taskRequestKey } from "@/renderer/pages/blackboard/tasks/bbRendererRest";
import TaskButton from "@/renderer/pages/blackboard/tasks/TaskButton.vue";
import { createTaskServer } from "@/renderer/pages/blackboard/tasks/taskServer.fixture";
import { longName } from "@/renderer/pages/gallery/sampleTexts";
import { usePlatform } from "@/renderer/platform/platform";

/**
 * Reckoned with BigInt because the result, 10977524091715585, lies above 2 to the 53rd, where a
 * plain number would lose the last digit.
 */
const bot = String((39n << 48n) + 1n);
const names = ["陈思远", "Anna Müller", "Björn Ångström", longName, "周雨桐", "Daniel Okafor"];
/**
 * Ids by position, "1" to "6"; the board and the store below refer to people by these.
 */
const vids = names.map((_name, at) => String(at + 1));
/**
 * The archive time is a product that stays below 2 to the 53rd, so it is exact before it becomes a
 * string. The cast lets the sample leave out fields of the record.
 */
const board = {
  blackboard_id: "7",
  name: "手持终端 3.0 试产",
  desc: "试产的问题、排期与结论都在这里，一事一帖",
  desc_vid: "1",
  desc_time: 1_781_200_000,
  creator_vid: "1",
  is_private: 0,
  is_in_team: 1,
  team_info: { teamid: "3", team_name: "终端产品部" },
  follow_vids: { vids: [...vids, bot] },
  outside_team_follow_vids: { vids: ["2", "3", "6"] },
  archive_info: { archive_usec: String(1_781_200_000 * 1_048_576), posts_cnt: 1204 },
} as unknown as BlackboardInfo;

const column = "display: flex; flex-direction: column; height: 100%; background: var(--nb_surface)";

/** A board without its posts. */
const sample = (more: Partial<BlackboardInfo>, isFollowed: boolean, beside?: (info: BlackboardInfo) => Component): Component =>
  defineComponent(() => {
    // What a sample names replaces the common value whole, nested objects included.
    const info = { ...board, ...more };
    const boardWindow = createBoardWindow(usePlatform(), () => {});
    // The viewer is "1", who is also the creator of the board.
    boardWindow.store.commit("setWHOAMI", "1");
    // Every follower needs an entry here, keyed by id, for a name to be found in the store; the
    // bot gets its own just after.
    boardWindow.store.commit("addUserinfos", Object.fromEntries(names.map((name, at) => [vids[at], { userId: vids[at], name }])));
    boardWindow.store.commit("addUserinfos", { [bot]: { userId: bot, name: "构建播报" } });
    boardWindow.store.commit(
      "setBlackboardTagList",
      ["试产", "问题清单", "包装"].map((text) => ({ tagid: text, text })),
    );
    // A history in memory leaves the address of the gallery's own page alone.
    const router = createBoardRouter(createMemoryHistory());
    // Provided under vue-router's own keys, so that useRouter and useRoute work without the router
    // being installed in the app. The route is a copy of the current one and doesn't follow later
    // navigation.
    provide(routerKey, router);
    provide(routeLocationKey, reactive({ ...router.currentRoute.value }));
    provide(boardWindowKey, boardWindow);
    provide(taskRequestKey, createTaskServer([{ title: "密封圈" }]).request);
    const props = { info, isFollowed };
    // An archived board has no task button. The panel beside the footer is the board's details
    // unless the sample brings its own.
    return () =>
      h("main", { style: column }, [
        h(BoardHeader, props, () => (info.is_archived ? [] : h(TaskButton, props))),
        h("div", { style: "display: flex; flex: 1; min-height: 0" }, [
          h("div", { style: "display: flex; flex: 5; align-items: end; min-width: 0" }, [
            h(BoardFooter, { ...props, style: "flex: 1; min-width: 0" }),
          ]),
          beside ? h(beside(info), { key: "beside" }) : h(BoardDetail, { ...props, style: "flex: 3" }),
        ]),
      ]);
  });

const rules = {
  post_constraint: { constraint_type: 2 },
  send_post_constraint: { type: 1, must_add_attachment: false, lest_word_num: 10 },
};

/**
 * Only the sample with rules passes a third argument, which puts the settings in the place of the
 * details.
 */
export const boardWindows = {
  board: sample({}, true),
  "board-long": sample({ name: longName, desc: longName.repeat(9), is_private: 1 }, true),
  "board-stranger": sample({ desc: "" }, false),
  "board-archived": sample({ is_archived: true }, true),
  "board-rules": sample(rules, true, (info) => () => h(BoardSetting, { boardInfo: info })),
};
