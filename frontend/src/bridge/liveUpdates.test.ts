// @vitest-environment happy-dom
import { act, renderHook, waitFor } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { watchRuns, useAnswerText } from "./live";
import type { Task } from "./records";
import { loadRunsOf, refreshWorkspace, workspace } from "./workspace";
import "../../test/asyncTimeout";

const call = vi.hoisted(() => vi.fn());
vi.mock("./call", async (original) => ({ ...(await original<object>()), call }));

const run = (more: Partial<Task>) => ({ id: "run", status: "running", createdAt: 1, row: 1, ...more }) as Task;
let stored: Task;
let asked: string[];

beforeEach(() => {
  stored = run({});
  asked = [];
  call.mockImplementation(async (_, { action }: { action: string }) => {
    asked.push(action);
    if (action === "task") return stored;
    if (action === "runsOfConversation") return [run({ status: "running" })];
    return { cursor: "", unreadable: [], lists: { tasks: { records: [stored] } } };
  });
});

test("refreshes during a request are combined into one more request", async () => {
  const first = refreshWorkspace();
  void refreshWorkspace();
  void refreshWorkspace();
  await first;
  expect(asked).toEqual(["bootstrap", "bootstrap"]);
});

test("runs that arrive late don't replace newer records", async () => {
  const older = loadRunsOf("chat");
  workspace.set((current) => ({ ...current, tasks: { run: run({ status: "completed" }) } }));
  await older;
  expect(workspace.get().tasks.run!.status).toBe("completed");
});

test("a streamed answer is complete, even if the page was opened in the middle of it", async () => {
  stored = run({ partialOutput: "Hello the" });
  const tell = (payload: object) =>
    window.dispatchEvent(new CustomEvent("tavrel-event", { detail: { event: "quarn:task-progress", payload } }));
  const end = watchRuns();
  const text = renderHook(() => useAnswerText(run({ output: "" }))).result;
  act(() => void tell({ id: "run", delta: "there" }));
  await waitFor(() => expect(text.current).toBe("Hello there"));

  const before = asked.length;
  act(() => void tell({ id: "run", status: "running" }));
  await waitFor(() => expect(asked.length).toBeGreaterThan(before));
  await act(async () => undefined);
  expect(text.current).toBe("Hello there");
  end();
});
