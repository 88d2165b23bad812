import { expect, test } from "vitest";
import type { Task } from "./records";
import { isUnread, latestAnswers, withSeenAnswer } from "./unread";

const answer = (id: string, finishedAt: number) =>
  ({ id, finishedAt, status: "completed", conversationId: "a" }) as Task;

test("an answer is unread until the user has seen it, even if its entry was removed for newer ones", () => {
  let seen = withSeenAnswer({ since: 100, looked: {} }, "a", answer("1", 200));
  expect(isUnread(seen, "a", answer("1", 200))).toBe(false);
  expect(isUnread(seen, "a", answer("2", 201))).toBe(true);
  expect([isUnread(seen, "b", answer("3", 150)), isUnread(seen, "b", answer("4", 90))]).toEqual([true, false]);
  for (let index = 0; index < 400; index++) seen = withSeenAnswer(seen, `chat-${index}`, answer("5", 300 + index));
  expect(isUnread(seen, "a", answer("1", 200))).toBe(false);
  expect(isUnread(seen, "a", answer("6", 900))).toBe(true);
});

test("an answer from the same second as the last seen one is unread", () => {
  const [first, second] = [answer("1", 200), answer("2", 200)];
  const seen = withSeenAnswer({ since: 100, looked: { a: 150 } }, "a", first);
  expect(isUnread(seen, "a", latestAnswers({ 1: first, 2: second }).a)).toBe(true);
  expect(isUnread({ since: 100, looked: { a: 201 } }, "a", first)).toBe(false);
});

test("an interrupted answer is unread until the user has seen it", () => {
  const cut = { id: "2", createdAt: 210, status: "interrupted", conversationId: "a" } as Task;
  const seen = withSeenAnswer({ since: 100, looked: {} }, "a", answer("1", 200));
  expect(isUnread(seen, "a", latestAnswers({ 1: answer("1", 200), 2: cut }).a)).toBe(true);
  expect(isUnread(withSeenAnswer(seen, "a", cut), "a", cut)).toBe(false);
});
