import { expect, test } from "vitest";
import type { Task } from "./records";
import { isNew, latestAnswers, withLook } from "./news";

const answer = (id: string, finishedAt: number) =>
  ({ id, finishedAt, status: "completed", conversationId: "a" }) as Task;

test("an answer is new until the person has looked, also when hundreds of later looks push that one out", () => {
  let looks = withLook({ since: 100, looked: {} }, "a", answer("1", 200));
  expect(isNew(looks, "a", answer("1", 200))).toBe(false);
  expect(isNew(looks, "a", answer("2", 201))).toBe(true);
  expect([isNew(looks, "b", answer("3", 150)), isNew(looks, "b", answer("4", 90))]).toEqual([true, false]);
  for (let index = 0; index < 400; index++) looks = withLook(looks, `chat-${index}`, answer("5", 300 + index));
  expect(isNew(looks, "a", answer("1", 200))).toBe(false);
  expect(isNew(looks, "a", answer("6", 900))).toBe(true);
});

test("an answer that comes in the second of the one before is new, also after looks of an earlier version", () => {
  const [first, second] = [answer("1", 200), answer("2", 200)];
  const looks = withLook({ since: 100, looked: { a: 150 } }, "a", first);
  expect(isNew(looks, "a", latestAnswers({ 1: first, 2: second }).a)).toBe(true);
  expect(isNew({ since: 100, looked: { a: 201 } }, "a", first)).toBe(false);
});

test("an answer that was cut off when the computer failed is new until the person has looked", () => {
  const cut = { id: "2", createdAt: 210, status: "interrupted", conversationId: "a" } as Task;
  const looks = withLook({ since: 100, looked: {} }, "a", answer("1", 200));
  expect(isNew(looks, "a", latestAnswers({ 1: answer("1", 200), 2: cut }).a)).toBe(true);
  expect(isNew(withLook(looks, "a", cut), "a", cut)).toBe(false);
});
