import { expect, test } from "vitest";
import type { Message, Task } from "../../bridge/records";
import { closeGaps, findBranchEnd, readBranch } from "./branches";
import { buildTimeline } from "./timeline";

const message = (id: string, role: string, metadata: object = {}, timestamp = 0): Message => ({
  id,
  role,
  text: id,
  timestamp,
  metadata,
});
const task = (id: string, status: string, more: Partial<Task> = {}) =>
  ({ id, status, prompt: id, createdAt: 0, ...more }) as Task;

const read = (messages: Message[], tasks: Task[]) =>
  buildTimeline(messages, tasks).map((entry) => {
    if (entry.kind === "team") return `team: ${entry.run}`;
    if (entry.kind === "note") return `note: ${entry.text}`;
    return entry.kind === "answer" ? `answer: ${entry.task?.id ?? entry.message?.id}` : `you: ${entry.text}`;
  });

const asked = message("hello", "user", { taskId: "1" });
const answer = message("hi", "assistant", { taskId: "1" });
const added = message("and this", "user", { followUpOf: "1" });

test.each<[string, Message[], Task[], string[]]>([
  [
    "a team's work is below its message, and its answer comes last",
    [
      message("plan it", "user", { teamRunId: "t" }),
      added,
      message("done", "assistant", { teamRunId: "t", taskId: "9" }),
    ],
    [],
    ["you: plan it", "team: t", "you: and this", "answer: done"],
  ],
  [
    "a note from Tavrel about a run is not its answer",
    [asked, message("Ben is busy", "assistant", { taskId: "1", tavrelNote: true })],
    [task("1", "running")],
    ["you: hello", "answer: 1", "note: Ben is busy"],
  ],
  ["a finished exchange", [asked, answer], [task("1", "completed")], ["you: hello", "answer: 1"]],
  [
    "a streamed answer is above messages that were added meanwhile",
    [asked, added],
    [task("1", "running")],
    ["you: hello", "answer: 1", "you: and this"],
  ],
  [
    "a finished answer is below messages that were added meanwhile",
    [asked, added, answer],
    [task("1", "completed")],
    ["you: hello", "you: and this", "answer: 1"],
  ],
  [
    "a failed run stays where it happened",
    [asked, message("again", "user", { taskId: "2" }), message("ok", "assistant", { taskId: "2" })],
    [task("1", "failed"), task("2", "completed")],
    ["you: hello", "answer: 1", "you: again", "answer: 2"],
  ],
  [
    "a request that waits comes last",
    [asked, answer],
    [task("1", "completed"), task("2", "waiting-approval", { createdAt: 5 })],
    ["you: hello", "answer: 1", "you: 2", "answer: 2"],
  ],
  [
    "a waiting request comes last, even if the clock was set back",
    [message("hello", "user", { taskId: "1" }, 3600), message("hi", "assistant", { taskId: "1" }, 3600)],
    [task("1", "completed", { row: 1, createdAt: 3600 }), task("2", "waiting-approval", { row: 2 })],
    ["you: hello", "answer: 1", "you: 2", "answer: 2"],
  ],
  [
    "a waiting request is above a later one from the same second",
    [asked, message("later", "user", { taskId: "3" })],
    [task("1", "completed", { row: 1 }), task("2", "waiting-approval", { row: 2 }), task("3", "running", { row: 3 })],
    ["you: hello", "answer: 1", "you: 2", "answer: 2", "you: later", "answer: 3"],
  ],
  [
    "the continuation of an answer doesn't repeat the request",
    [],
    [task("2", "running", { continued: true })],
    ["answer: 2"],
  ],
  [
    "a run that was restarted with more tools doesn't repeat the request",
    [],
    [task("2", "running", { switchedForTask: true })],
    ["answer: 2"],
  ],
  ["hidden runs are not shown", [], [task("2", "running", { hidden: true })], []],
])("%s", (_, messages, tasks, expected) => {
  expect(read(messages, tasks)).toEqual(expected);
});

test("an imported chat shows one branch and offers the others", () => {
  const node = (id: string, parentId: string | null) => ({ ...message(id, "user"), sourceId: id, parentId });
  const all = [node("a", null), node("b", "a"), node("b2", "a"), node("c", "b"), node("c2", "b2")];
  const { messages, versions } = readBranch(all, "c");
  expect(messages.map(({ id }) => id)).toEqual(["a", "b", "c"]);
  expect(versions.get("b")?.map(({ id }) => id)).toEqual(["b", "b2"]);
  expect(findBranchEnd(all, all[2]!)).toBe("c2");
  expect(readBranch(all, null).messages).toHaveLength(5);
});

test("a chat continues after an unreadable message", () => {
  const node = (id: string, parentId: string | null) => ({ ...message(id, "user"), sourceId: id, parentId });
  const lost = { ...message("row 2", "assistant"), unreadable: true };
  const all = closeGaps([node("a", null), lost, node("c", "b"), node("d", "c")]);
  expect(readBranch(all, "d").messages.map(({ id }) => id)).toEqual(["a", "row 2", "c", "d"]);
});
