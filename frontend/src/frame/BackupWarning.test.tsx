// @vitest-environment happy-dom
import { act, cleanup, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { BackupWarning } from "./BackupWarning";

const call = vi.hoisted(() => vi.fn());
vi.mock("../bridge/call", async (original) => ({ ...(await original<object>()), call }));

const day = 86_400;
const daysAgo = (days: number) => Date.now() / 1000 - days * day;
const damaged = "The workspace is damaged; a restart mends it";

test.each([
  { case: "the last one is old", error: "Cannot create backup directory", last: 5, isShown: true },
  { case: "it may work again soon", error: "Cannot create backup directory", last: 2, isShown: false },
  { case: "waiting doesn't help", error: damaged, last: 0, isShown: true },
  { case: "backups are switched off", error: damaged, last: 9, enabled: false, isShown: false },
  { case: "they work", last: 9, isShown: false },
])(
  "the warning about failed backups appears only if it helps: $case",
  async ({ error, last, enabled = true, isShown }) => {
    call.mockImplementation(async (_, { action }: { action: string }) =>
      action === "backups"
        ? [{ createdAt: daysAgo(last) }]
        : { policy: { enabled, intervalHours: 12, keep: 6 }, status: { status: error ? "error" : "ok", error } },
    );
    await act(async () => {
      render(<BackupWarning />);
      await new Promise((settled) => setTimeout(settled));
    });
    const warning = screen.queryByRole("status")?.textContent ?? "";
    expect(warning.includes("isn't being backed up")).toBe(isShown);
    cleanup();
  },
);
