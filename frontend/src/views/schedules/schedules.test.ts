// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { Account, Agent } from "../../bridge/records";
import { type Schedule, localizePresets, nextStart, presetPrompts, withAccount } from "./schedules";

const call = vi.hoisted(() => vi.fn(async () => false));
vi.mock("../../bridge/call", () => ({ call }));

test("ready-made tasks are translated to the current language, unless the user has edited them", async () => {
  const schedule = (id: string, prompt: string) => ({ id, prompt }) as Schedule;
  const { news, attention } = presetPrompts("cs");
  await localizePresets([
    schedule("as-it-was", news),
    schedule("longer", `${attention} Look at my balcony plants, too.`),
    schedule("other-middle", news.replace("Choose what matters most", "Only about trains")),
    schedule("english", presetPrompts("en").morning),
  ]);
  expect(call.mock.calls).toEqual([
    ["schedule_action", { action: "localizePreset", payload: { id: "as-it-was", prompt: presetPrompts("en").news } }],
  ]);
});

test("a schedule gets a connected account if its agent has none", () => {
  const accounts = [
    { id: "old", method: "claude-code", status: "not-configured" },
    { id: "key", method: "api", status: "connected" },
    { id: "codex", method: "codex", status: "connected" },
    { id: "claude", method: "claude-code", status: "connected" },
  ] as Account[];
  const chosen = (agent: Partial<Agent>, accountId = "") =>
    withAccount({ accountId } as Schedule, agent as Agent, { accounts, accountsForAsking: ["claude"] }).accountId;
  expect(chosen({})).toBe("codex");
  expect(chosen({ permission: "ask" })).toBe("claude");
  expect(chosen({ accountId: "key" })).toBe("");
  expect(chosen({}, "key")).toBe("key");
});

test("the next start is calculated like in the back end, also after changes of the clock", () => {
  const now = new Date(2026, 2, 9, 10, 0); // a Monday
  const seconds = (minutes: number) => now.getTime() / 1000 + minutes * 60;
  const daily = { time: "07:00", days: [1, 2, 3, 4, 5, 6, 7] };
  const weekly = { time: "07:00", days: [1] };
  const twice = { ...daily, moreTimes: ["12:00"] };
  const watch = { ...daily, watch: true, until: "18:00", everyMinutes: 30 };
  const cases: [schedule: object, next: string][] = [
    [daily, "9. 10:00"],
    [{ ...daily, lastDate: "2026-03-09", lastSlot: "2026-03-09 07:00" }, "10. 07:00"],
    [{ ...twice, lastDate: "2026-03-09", lastSlot: "2026-03-09 07:00" }, "9. 12:00"],
    [{ ...daily, time: "18:00", lastDate: "2026-03-09", lastRunAt: seconds(-10) }, "9. 18:00"], // started by hand
    [
      { ...daily, time: "18:00", lastDate: "2026-03-09", lastSlot: "2026-03-09 07:00", lastRunAt: seconds(-10) },
      "10. 18:00",
    ], // rescheduled
    [{ ...weekly, lastDate: "2026-03-09", lastSlot: "2026-03-09 07:00" }, "16. 07:00"],
    [{ ...weekly, days: [2], lastDate: "2026-03-10", lastSlot: "2026-03-10 07:00" }, "17. 07:00"], // clock a day back
    [{ ...weekly, lastDate: "2026-03-16", lastSlot: "2026-03-16 07:00" }, "9. 10:00"], // clock a week back
    [{ ...twice, lastDate: "2026-03-09", lastSlot: "2026-03-09 12:00" }, "10. 07:00"], // clock some hours back
    [{ ...watch, lastRunAt: seconds(-10) }, "9. 10:20"],
    [{ ...watch, lastRunAt: seconds(20) }, "9. 10:50"],
    [{ ...watch, lastRunAt: seconds(31) }, "9. 10:00"],
  ];
  for (const [schedule, expected] of cases) {
    const next = nextStart({ enabled: true, ...schedule } as Schedule, now);
    const formatted = next && `${next.getDate()}. ${next.toTimeString().slice(0, 5)}`;
    expect(formatted, JSON.stringify(schedule)).toBe(expected);
  }
});
