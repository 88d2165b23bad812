// @vitest-environment happy-dom
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import type { Agent, Task } from "../../bridge/records";
import { workspace } from "../../bridge/workspace";
import { useWorkElsewhere } from "./After";

test("a message still waits for work that fails while it is being written", () => {
  const agent = { id: "petr" } as Agent;
  const becomes = (status: Task["status"]) => {
    const task = { id: "letter", agentId: "petr", conversationId: "other", status } as Task;
    act(() => workspace.set((now) => ({ ...now, tasks: { letter: task } })));
  };
  becomes("running");
  const { result, rerender } = renderHook((awaited?: string) => useWorkElsewhere(agent, "here", awaited));
  expect(result.current?.id).toBe("letter");
  rerender("letter");
  becomes("failed");
  expect(result.current?.id).toBe("letter");
  rerender(undefined);
  expect(result.current).toBeUndefined();
});
