// @vitest-environment happy-dom
import { act, render, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import type { Task } from "../bridge/records";
import { answerToolRequest, followToolRequests } from "../bridge/waiting";
import { workspace } from "../bridge/workspace";
import { Announcements } from "./Announcements";

const call = vi.hoisted(() => vi.fn());
vi.mock("../bridge/call", async (original) => ({ ...(await original<object>()), call }));

test("of what a run asks at once, each question is told when it is shown", async () => {
  const ask = (id: string, file_path: string) => ({ id, tool: "Read", input: JSON.stringify({ file_path }), at: 1 });
  call.mockImplementation(async (command: string) =>
    command === "tool_requests" ? [ask("one", "tea.txt"), ask("two", "coffee.txt")] : null,
  );
  render(<Announcements />);
  const task = { id: "run", status: "running", createdAt: 1 } as Task;
  act(() => workspace.set((current) => ({ ...current, tasks: { run: task } })));
  const end = followToolRequests();
  const hears = (words: string) => waitFor(() => expect(document.body.textContent).toContain(words));
  await hears("tea.txt");
  expect(screen.queryByText(/coffee.txt/)).toBeNull();
  await act(() => answerToolRequest("run", "one", true));
  await hears("coffee.txt");
  end();
});
