// @vitest-environment happy-dom
import { act, cleanup, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { NoBackups } from "./NoBackups";

const call = vi.hoisted(() => vi.fn());
vi.mock("../bridge/call", async (original) => ({ ...(await original<object>()), call }));

const day = 86_400;
const daysAgo = (days: number) => Date.now() / 1000 - days * day;
const damaged = "The workspace is damaged; a restart mends it";

test.each([
  { case: "the last one is old", error: "Cannot create backup directory", last: 5, isTold: true },
  { case: "it may work again soon", error: "Cannot create backup directory", last: 2, isTold: false },
  { case: "waiting helps nobody", error: damaged, last: 0, isTold: true },
  { case: "the person wants none", error: damaged, last: 9, enabled: false, isTold: false },
  { case: "they work", last: 9, isTold: false },
])("whoever relies on backups hears that they fail: $case", async ({ error, last, enabled = true, isTold }) => {
  call.mockImplementation(async (_, { action }: { action: string }) =>
    action === "backups"
      ? [{ createdAt: daysAgo(last) }]
      : { policy: { enabled, intervalHours: 12, keep: 6 }, status: { status: error ? "error" : "ok", error } },
  );
  await act(async () => {
    render(<NoBackups />);
    await new Promise((settled) => setTimeout(settled));
  });
  const told = screen.queryByRole("status")?.textContent ?? "";
  expect(told.includes("isn't being backed up")).toBe(isTold);
  cleanup();
});
