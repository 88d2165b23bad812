import { expect, test } from "vitest";
import { isNew, withLook } from "./news";

test("an answer is new until the person has looked, also when hundreds of later looks push that one out", () => {
  let looks = withLook({ since: 100, looked: {} }, "a", 200);
  expect([isNew(looks, "a", 150), isNew(looks, "a", 201), isNew(looks, "b", 150), isNew(looks, "b", 90)]).toEqual([
    false,
    true,
    true,
    false,
  ]);
  for (let index = 0; index < 400; index++) looks = withLook(looks, `chat-${index}`, 300 + index);
  expect(isNew(looks, "a", 150)).toBe(false);
  expect(isNew(looks, "a", 900)).toBe(true);
});
