// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { lockWhenIdle, isLocked } from "./lock";

let locked = false;
vi.mock("../bridge/call", () => ({
  call: async (_: string, { action }: { action: string }) => {
    locked = action === "lock";
    return { enabled: true, idleMinutes: 15, locked, available: "available" };
  },
}));

const minute = 60_000;
const month = 30 * 24 * 60 * minute;

test.each([
  ["after a while without input", 16 * minute, 0],
  ["when the computer has slept", 0, month],
  ["when the clock is set back", 0, -month],
])("the window locks %s", async (_, passes, jump) => {
  vi.useFakeTimers();
  const end = lockWhenIdle();
  await vi.advanceTimersByTimeAsync(10 * minute);
  expect(isLocked()).toBe(false);
  window.dispatchEvent(new Event("pointermove"));
  await vi.advanceTimersByTimeAsync(10 * minute);
  expect(isLocked()).toBe(false);
  vi.setSystemTime(Date.now() + jump);
  await vi.advanceTimersByTimeAsync(passes || 10_000);
  expect(isLocked()).toBe(true);
  end();
  vi.useRealTimers();
});
