/*
 * Opens a component in a test page whose app has been given a board window and a router with
 * in-memory history. The window is built on the page's own platform and returned with the page, so
 * a test can reach the store and buses that the component uses.
 */
import { createMemoryHistory } from "vue-router";
import type { Component } from "vue";
import { boardWindowKey, createBoardWindow, type BoardWindow } from "@/renderer/pages/blackboard/boardWindow";
import { createBoardRouter } from "@/renderer/pages/blackboard/router";
import type { FakeService } from "@/renderer/platform/fakeService";
import type { FakeShell } from "@/renderer/platform/fakeBridge";
import { openTestPage, type TestPage } from "@/renderer/testPage.fixture";

type Options = { readonly shell?: FakeShell; readonly service?: FakeService; readonly prepare?: (board: BoardWindow) => void };

/** A part of the board window within a test, with the window's store and buses. */
export async function openBoardPage(
  component: Component,
  { prepare, ...outside }: Options = {},
): Promise<TestPage & { readonly board: BoardWindow }> {
  let board: BoardWindow | undefined;
  const page = await openTestPage(component, {
    ...outside,
    prepare({ app, platform }) {
      board = createBoardWindow(platform, () => {});
      // The caller's turn comes before the window is provided, so the store can be filled first.
      prepare?.(board);
      app.provide(boardWindowKey, board).use(createBoardRouter(createMemoryHistory()));
    },
  });
  return { ...page, board: board! };
}
