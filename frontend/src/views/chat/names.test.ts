// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Conversation, Task } from "../../bridge/records";
import { displayTitle } from "./names";

test("a chat without a name is named after its first request, without the line that names the author", () => {
  const chat = { title: "New conversation", organization: {} } as Conversation;
  const greeted = { prompt: "Hi Ben,\n\ncount the cups" } as Task;
  const byAgent = { prompt: "Ann writes:\n\nCount the cups", askedBy: {} } as Task;
  expect([greeted, byAgent].map((task) => displayTitle(chat, task))).toEqual([
    "Hi Ben, count the cups",
    "Count the cups",
  ]);
});
