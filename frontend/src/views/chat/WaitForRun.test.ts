// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import type { Agent, Task } from "../../bridge/records";
import { workspace } from "../../bridge/workspace";
import { useRunInOtherChat } from "./WaitForRun";

test("a message still waits for a run that fails while the message is being written", () => {
  const agent = { id: "petr" } as Agent;
  const setStatus = (status: Task["status"]) => {
    const task = { id: "awaited", agentId: "petr", conversationId: "other", status } as Task;
    act(() => workspace.set((now) => ({ ...now, tasks: { awaited: task } })));
  };
  setStatus("running");
  const { result, rerender } = renderHook((awaited?: string) => useRunInOtherChat(agent, "here", awaited));
  expect(result.current?.id).toBe("awaited");
  rerender("awaited");
  setStatus("failed");
  expect(result.current?.id).toBe("awaited");
  rerender(undefined);
  expect(result.current).toBeUndefined();
});
