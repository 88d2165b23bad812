// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Task } from "../../bridge/records";
import { workspace } from "../../bridge/workspace";
import { deleteChats, chatsBeingDeleted } from "./organize";

test("a chat in which a team works is not deleted with the others", () => {
  const part = { id: "part", status: "running", conversationId: "hidden", originConversation: "team" } as Task;
  workspace.set((all) => ({ ...all, tasks: { part } }));
  deleteChats(["team", "old"]);
  expect(chatsBeingDeleted.get()).toEqual(["old"]);
});
