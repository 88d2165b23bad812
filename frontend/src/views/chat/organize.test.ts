// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Task } from "../../bridge/records";
import { workspace } from "../../bridge/workspace";
import { deleteChats, leaving } from "./organize";

test("a chat stays while a team works in it, and lets the others go", () => {
  const part = { id: "part", status: "running", conversationId: "hidden", originConversation: "team" } as Task;
  workspace.set((all) => ({ ...all, tasks: { part } }));
  deleteChats(["team", "old"]);
  expect(leaving.get()).toEqual(["old"]);
});
