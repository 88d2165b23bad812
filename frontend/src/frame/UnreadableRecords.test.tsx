// @vitest-environment happy-dom
import { act, cleanup, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";

/**
 * Starts the app with what its last start has stored. Returns a function that reports damaged records and returns the
 * text of the notice.
 */
async function start() {
  cleanup();
  vi.resetModules();
  const { workspace } = await import("../bridge/workspace");
  const { UnreadableRecords } = await import("./UnreadableRecords");
  render(<UnreadableRecords />);
  return (...unreadable: string[]) => {
    act(() => workspace.set((now) => ({ ...now, state: "ready", unreadable })));
    return screen.queryByRole("status")?.textContent ?? "";
  };
}

test("a dismissed notice of unreadable records returns only for other records, also after a restart", async () => {
  let damaged = await start();
  expect(damaged("messages 1", "messages 2")).toContain("2 records");
  act(() => screen.getByText("Not now").click());
  expect(damaged("messages 1", "messages 2")).toBe("");

  damaged = await start();
  expect(damaged()).toBe("");
  expect(damaged("messages 2")).toBe("");
  expect(damaged("messages 2", "messages 3")).toContain("2 records");
  expect(damaged("messages 3")).toContain("1 record ");
});
