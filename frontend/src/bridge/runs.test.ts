// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { stopRun } from "./runs";

const call = vi.hoisted(() => vi.fn());
vi.mock("./call", async (original) => ({ ...(await original<object>()), call }));

test("stopping a run that has just ended is no error", async () => {
  let status = "completed";
  call.mockImplementation(async (command: string) => {
    if (command === "cancel_run") throw new Error("This task is not running or queued");
    return { cursor: "", unreadable: [], lists: { tasks: { records: [{ id: "run", status, createdAt: 1 }] } } };
  });
  await stopRun("run");
  status = "running";
  await expect(stopRun("run")).rejects.toThrow("not running");
});
