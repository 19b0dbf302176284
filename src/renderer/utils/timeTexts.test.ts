import { afterEach, expect, test, vi } from "vitest";
import { defineComponent, h } from "vue";
import { createI18n } from "@/renderer/i18n/i18n";
import { openTestPage } from "@/renderer/testPage.fixture";
import { createTimeTexts, type TimeTexts } from "@/renderer/utils/timeTexts";

const thursday = "2026-05-14T12:00:00";
/**
 * The week ends with Sunday: (0 + 6) % 7 = 6 days since Monday, so the 11th still has its
 * weekday's name, and the 10th, 7 days back, has a date.
 */
const sunday = "2026-05-17T12:00:00";
afterEach(() => void vi.useRealTimers());

type Case = { now?: string; at: string; want: Partial<Record<keyof TimeTexts, string>> };
const cases: readonly Case[] = [
  { at: thursday, want: { formatTime: "刚刚", formatTimeForList: "刚刚" } },
  { at: "2026-05-14T12:03:00", want: { formatTime: "刚刚" } },
  { at: "2026-05-14T11:01:00", want: { formatTime: "59 分钟前" } },
  { at: "2026-05-14T12:10:00", want: { formatTime: "10 分钟后" } },
  { at: "2026-05-14T08:05:00", want: { formatTime: "今天 08:05", formatExpiredTimeForList: "今天 08:05" } },
  { at: "2026-05-13T23:05:00", want: { formatTime: "昨天 23:05", formatExpiredTimeForList: "即将过期" } },
  { at: "2026-05-15T00:00:00", want: { formatTime: "明天 00:00", formatExpiredTimeForList: "明天 00:00" } },
  { at: "2026-05-16T09:00:00", want: { formatExpiredTimeForList: "后天 09:00", formatTimeForList: "5月16日" } },
  { at: "2026-05-19T09:00:00", want: { formatExpiredTimeForList: "5天后" } },
  { at: "2026-05-12T09:30:00", want: { formatTime: "05-12 09:30", formatTimeForList: "周二 09:30" } },
  { at: "2026-05-10T09:30:00", want: { formatTimeForList: "5月10日" } },
  { at: "2025-12-31T09:30:00", want: { formatTime: "2025-12-31", formatTimeForList: "2025年12月31日" } },
  { now: sunday, at: "2026-05-11T09:30:00", want: { formatTimeForList: "周一 09:30" } },
  { now: sunday, at: "2026-05-10T09:30:00", want: { formatTimeForList: "5月10日" } },
];
test.each(cases)("$at seen from $now", ({ now = thursday, at, want }) => {
  // The clock has to be frozen before createTimeTexts runs, which takes hold of Date.now at that
  // moment.
  vi.useFakeTimers({ now: new Date(now) });
  const texts = createTimeTexts(createI18n());
  const seconds = new Date(at).getTime() / 1000;
  for (const [name, text] of Object.entries(want)) expect(texts[name as keyof TimeTexts](seconds)).toBe(text);
});

test("templates have the texts at hand, in the member's language", async () => {
  const shown = defineComponent({
    render() {
      const now = Date.now() / 1000;
      // This runs by the real clock. Half minutes keep clear of the rounding: 90 s are 1.5
      // minutes, cut to 1, and 150 s are cut to 2.
      const texts = [
        this.formatTime(now - 90),
        this.formatTime(now - 150),
        this.formatTimeForList(0),
        this.formatTimeForList(new Date("2024-05-03T10:00:00").getTime() / 1000),
        this.$tSpaceName("最近浏览"),
        this.$tSpaceName("最近浏览/最近浏览"),
        this.$tSpaceName("我的文件夹"),
      ];
      return h("p", texts.join("; "));
    },
  });
  const { root } = await openTestPage(shown, {
    shell: { modules: { appConnectionManager: { halyx_getHalyxLangConfig: async () => "en" } } },
  });
  // The language comes by a promise, so the page may be drawn before it is there.
  await expect.poll(() => root.textContent).toBe("1 min ago; 2 mins ago; -; 5/3/2024; Recent; Recent/最近浏览; 我的文件夹");
});

test("a time grows older while it stands there", async () => {
  vi.useFakeTimers({ now: new Date(thursday) });
  const seconds = new Date(thursday).getTime() / 1000;
  const shown = defineComponent({ render() { return h("p", this.formatTimeForList(seconds)); } }); // prettier-ignore
  const { root, app } = await openTestPage(shown, {});
  expect(root.textContent).toBe("刚刚");
  // Nothing in the component changes, so only a timer can have it drawn again; that timer has to
  // end with the app.
  await vi.advanceTimersByTimeAsync(180_000);
  expect(root.textContent).toBe("3 分钟前");
  app.unmount();
  expect(vi.getTimerCount()).toBe(0);
});
