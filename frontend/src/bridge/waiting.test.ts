// @vitest-environment happy-dom
import { act, renderHook, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { Task } from "./records";
import { answerToolRequest, pollToolRequests, useToolRequests } from "./waiting";
import { workspace } from "./workspace";
import "../../test/asyncTimeout";

const call = vi.hoisted(() => vi.fn());
vi.mock("./call", async (original) => ({ ...(await original<object>()), call }));

test("an answered tool request doesn't return before the agent has received the answer", async () => {
  let looks = 0;
  call.mockImplementation(async (command: string) => {
    if (command !== "tool_requests") return null;
    looks++;
    return [{ id: "question", tool: "Bash", input: "{}", at: 1 }];
  });
  const task = { id: "run", status: "running", createdAt: 1 } as Task;
  workspace.set((current) => ({ ...current, tasks: { run: task } }));
  const questions = renderHook(() => useToolRequests("run")).result;
  const end = pollToolRequests();
  await waitFor(() => expect(questions.current).toHaveLength(1));
  end();

  await act(() => answerToolRequest("run", "question", true));
  const before = looks;
  const endAgain = pollToolRequests();
  await waitFor(() => expect(looks).toBeGreaterThan(before));
  await act(async () => undefined);
  endAgain();
  expect(questions.current).toEqual([]);
});
