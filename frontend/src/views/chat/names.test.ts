// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Conversation, Task } from "../../bridge/records";
import { titleOf } from "./names";

test("until a chat has its name it isn't called by a greeting, nor by who wrote the request", () => {
  const chat = { title: "New conversation", organization: {} } as Conversation;
  const greeted = { prompt: "Hi Ben,\n\ncount the cups" } as Task;
  const byAgent = { prompt: "Ann writes:\n\nCount the cups", askedBy: {} } as Task;
  expect([greeted, byAgent].map((task) => titleOf(chat, task))).toEqual(["Hi Ben, count the cups", "Count the cups"]);
});
