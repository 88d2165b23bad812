// @vitest-environment happy-dom
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { Task } from "./records";
import { answerToolRequest, followToolRequests, useToolRequests } from "./waiting";
import { workspace } from "./workspace";
import "../../test/patience";

const call = vi.hoisted(() => vi.fn());
vi.mock("./call", async (original) => ({ ...(await original<object>()), call }));

test("a question that was answered does not come back while the agent has yet to take the answer", async () => {
  let looks = 0;
  call.mockImplementation(async (command: string) => {
    if (command !== "tool_requests") return null;
    looks++;
    return [{ id: "question", tool: "Bash", input: "{}", at: 1 }];
  });
  const task = { id: "run", status: "running", createdAt: 1 } as Task;
  workspace.set((current) => ({ ...current, tasks: { run: task } }));
  const questions = renderHook(() => useToolRequests("run")).result;
  const end = followToolRequests();
  await waitFor(() => expect(questions.current).toHaveLength(1));
  end();

  await act(() => answerToolRequest("run", "question", true));
  const before = looks;
  const endAgain = followToolRequests();
  await waitFor(() => expect(looks).toBeGreaterThan(before));
  await act(async () => undefined);
  endAgain();
  expect(questions.current).toEqual([]);
});
