// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { refreshWorkspace } from "../../bridge/workspace";
import { addFiles, startImport, pollOtherImports, importItems } from "./importQueue";

const call = vi.hoisted(() => vi.fn());
vi.mock("../../bridge/call", async (original) => ({ ...(await original<object>()), call }));

test("an import that failed for lack of disk space can be retried", async () => {
  let hasSpace = false;
  const answers: Record<string, () => unknown> = {
    inspect_import_files: () => [
      { path: "a.zip", filename: "a.zip", supported: true, conversationData: true, source: "openai", categories: [] },
    ],
    finish_import: () => {
      if (!hasSpace) throw new Error("Cannot write safety copy");
      return { newConversations: 1, newMessages: 2, updatedMessages: 0 };
    },
    begin_import: () => "job",
    workspace_call: () => ({
      samples: [],
      lists: { imports: { records: [{ id: "job", status: "ready" }], whole: true } },
    }),
  };
  call.mockImplementation(async (command: string) => answers[command]?.());
  const item = () => importItems.get()[0]!;

  await addFiles(["a.zip"]);
  const analyzed = { event: "quarn:import-progress", payload: { id: "job", status: "ready" } };
  window.dispatchEvent(new CustomEvent("tavrel-event", { detail: analyzed }));
  await vi.waitFor(() => expect(item().stage).toBe("ready"), 30_000);
  await startImport(item());
  expect(item()).toMatchObject({ stage: "ready", problem: { message: "Cannot write safety copy" } });
  hasSpace = true;
  await startImport(item());
  expect(item()).toMatchObject({ stage: "done", problem: undefined });
});

test.each([
  ["No projects.json or memories.json with content was found. ChatGPT exports have no project list.", undefined],
  ["projects.json is too large", { message: "projects.json is too large" }],
])("chats come along without the projects beside them: %s", async (failure, problem) => {
  let status = "ready";
  const answers: Record<string, (args: { action?: string }) => unknown> = {
    inspect_import_files: () => [
      {
        path: "b.zip",
        filename: "b.zip",
        supported: true,
        conversationData: true,
        source: "anthropic",
        categories: ["conversations", "projects"],
      },
    ],
    begin_import: () => "job-b",
    finish_import: () => {
      status = "completed";
      return { newConversations: 1, newMessages: 2, updatedMessages: 0 };
    },
    workspace_call: ({ action }) => {
      if (action === "previewExportParts") throw new Error(failure);
      return { samples: [], lists: { imports: { records: [{ id: "job-b", status }], whole: true } } };
    },
  };
  call.mockImplementation(async (command: string, args: object) => answers[command]?.(args));
  const item = () => importItems.get().find(({ facts }) => facts.path === "b.zip")!;

  await addFiles(["b.zip"]);
  const analyzed = { event: "quarn:import-progress", payload: { id: "job-b", status: "ready" } };
  window.dispatchEvent(new CustomEvent("tavrel-event", { detail: analyzed }));
  await vi.waitFor(() => expect(item()).toMatchObject({ stage: "ready", problem }), 30_000);
  await startImport(item());
  expect(item()).toMatchObject({ stage: "done", report: { newConversations: 1 } });
});

test("sessions of Claude Code's subagents are not selected by default", async () => {
  const sessions = ["projects/shop/1.jsonl", "projects/shop/1/agent-af3.jsonl", "projects/agent-shop/2.jsonl"];
  call.mockImplementation(async (command: string) =>
    command === "inspect_import_files"
      ? [
          {
            path: "claude.zip",
            filename: "claude.zip",
            supported: true,
            source: "claude-code",
            categories: [],
            sessions: sessions.map((name) => ({ name, size: 1, eligible: true })),
          },
        ]
      : undefined,
  );
  await addFiles(["claude.zip"]);
  const item = importItems.get().find(({ facts }) => facts.path === "claude.zip");
  expect(item?.sessions).toEqual(["projects/shop/1.jsonl", "projects/agent-shop/2.jsonl"]);
});

test("a file waits until an import that an earlier page has started ends", async () => {
  vi.useFakeTimers();
  let other = "committing";
  const answers: Record<string, () => unknown> = {
    inspect_import_files: () => [
      { path: "b.zip", filename: "b.zip", supported: true, conversationData: true, source: "openai", categories: [] },
    ],
    begin_import: () => "next",
    workspace_call: () => ({ lists: { imports: { records: [{ id: "earlier", status: other }], whole: true } } }),
  };
  call.mockImplementation(async (command: string) => answers[command]?.());
  importItems.set([]);
  await refreshWorkspace();
  await addFiles(["b.zip"]);
  const end = pollOtherImports();
  await vi.advanceTimersByTimeAsync(5000);
  expect(importItems.get()[0]!.stage).toBe("waiting");
  other = "completed";
  await vi.advanceTimersByTimeAsync(5000);
  expect(importItems.get()[0]).toMatchObject({ stage: "analyzing", job: "next" });
  end();
  vi.useRealTimers();
});
