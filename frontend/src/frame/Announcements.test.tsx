// @vitest-environment happy-dom
import { act, cleanup, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { BackendError } from "../bridge/call";
import type { Task } from "../bridge/records";
import { answerToolRequest, pollToolRequests } from "../bridge/waiting";
import { workspace } from "../bridge/workspace";
import { Announcements } from "./Announcements";
import { Lockable } from "./LockScreen";
import { lockStatus } from "./lock";
import "../../test/asyncTimeout";

const call = vi.hoisted(() => vi.fn());
vi.mock("../bridge/call", async (original) => ({ ...(await original<object>()), call }));

afterEach(cleanup);

test("of several tool requests of a run, each is announced when it is shown", async () => {
  const ask = (id: string, tool: string, input: object) => ({ id, tool, input: JSON.stringify(input), at: 1 });
  const change = { file_path: "coffee.txt", old_string: "black", new_string: "white" };
  call.mockImplementation(async (command: string) =>
    command === "tool_requests" ? [ask("one", "Read", { file_path: "tea.txt" }), ask("two", "Edit", change)] : null,
  );
  render(<Announcements />);
  const task = { id: "run", status: "running", createdAt: 1 } as Task;
  act(() => workspace.set((current) => ({ ...current, tasks: { run: task } })));
  const end = pollToolRequests();
  const hears = (words: string) => waitFor(() => expect(document.body.textContent).toContain(words));
  await hears("tea.txt");
  expect(screen.queryByText(/coffee.txt/)).toBeNull();
  await act(() => answerToolRequest("run", "one", true));
  await hears("coffee.txt");
  end();
});

test("of a team's runs, only the answer to the user is announced", async () => {
  const plan = JSON.stringify({ assignments: [{ agentId: "ben", task: "Count" }] });
  const soloPlan = JSON.stringify({ alone: true, answer: "Two beds" });
  const runs: Record<string, Partial<Task>> = {
    plan: { teamStage: "planning", output: plan },
    part: { teamStage: "worker", output: "Counted" },
    back: { teamStage: "review", output: "```tavrel-returns\n[]\n```" },
    alone: { teamStage: "planning", output: soloPlan },
    last: { teamStage: "review", output: "Three beds" },
  };
  call.mockImplementation(async (command: string, args: { payload?: { id?: string } }) =>
    command === "workspace_call" ? runs[args.payload!.id!] : [],
  );
  const spoken: string[] = [];
  window.webkit = { messageHandlers: { speak: { postMessage: (text) => void spoken.push(text) } } };
  window.location.hash = "#/reception";
  render(<Announcements />);
  const put = (id: string, status: string) => {
    const task = { ...runs[id], id, status, createdAt: 1 } as Task;
    act(() => workspace.set((current) => ({ ...current, tasks: { [id]: task } })));
  };
  for (const id of Object.keys(runs)) {
    put(id, "running");
    put(id, "completed");
  }
  await waitFor(() => expect(spoken.join()).toContain("Three beds"));
  expect(spoken).toEqual([expect.stringContaining("Two beds"), expect.stringContaining("Three beds")]);
});

test("a finished run with undecided changes is announced as finished", async () => {
  const run = { id: "run", status: "running", createdAt: 1, prompt: "Sow" } as Task;
  call.mockImplementation(async (command: string) => (command === "workspace_call" ? { output: "Sown" } : []));
  window.location.hash = "#/reception";
  render(<Announcements />);
  const put = (task: Task) => act(() => workspace.set((current) => ({ ...current, tasks: { run: task } })));
  put(run);
  put({ ...run, status: "completed", pendingMerge: true });
  await waitFor(() =>
    expect(document.body.textContent).toMatch(/^[^.]+ has finished. Sown. These changes are in a copy/),
  );
});

test("behind the lock screen nothing is announced, but a failed unlock is", async () => {
  const spoken: string[] = [];
  window.webkit = { messageHandlers: { speak: { postMessage: (text) => void spoken.push(text) } } };
  call.mockImplementation(async (command: string) => {
    if (command === "app_lock") throw new BackendError("No answer");
    return command === "workspace_call" ? { output: "Four beds" } : [];
  });
  lockStatus.set({ enabled: true, idleMinutes: 0, locked: true, available: "available" });
  render(
    <Lockable>
      <Announcements />
    </Lockable>,
  );
  const put = (status: string) => {
    const task = { id: "run", status, createdAt: 1 } as Task;
    act(() => workspace.set((current) => ({ ...current, tasks: { run: task } })));
  };
  put("running");
  put("completed");
  await waitFor(() => expect(document.body.textContent).toContain("Four beds"));
  act(() => screen.getByText("Unlock").click());
  await waitFor(() => expect(spoken).toEqual(["No answer"]));
});
