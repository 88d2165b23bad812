import { expect, test } from "vitest";
import type { ActivityEntry } from "./records";
import { type Live, joinEntries, withEarlier, withProgress } from "./live";

const steps = (words: string): ActivityEntry[] => [...words].map((text) => ({ kind: "tool", text, at: 1 }));

test.each([
  ["abc", "", "abc"],
  ["", "abc", "abc"],
  ["ab", "cd", "abcd"],
  ["abcd", "cdef", "abcdef"],
  ["abc", "abcdef", "abcdef"],
])("stored steps %s and newer ones %s are shown once each", (stored, since, all) => {
  expect(joinEntries(steps(stored), steps(since)).map(({ text }) => text)).toEqual([...all]);
});

test("a text that begins anew takes the place of all that was sent before, however late that is read", () => {
  const nothing: Live = { activity: [] };
  const joined = withEarlier(withProgress(nothing, { delta: "there" }), "Hi the");
  expect(joined.text).toBe("Hi there");

  const anew = withProgress(joined, { partialOutput: "" });
  expect(anew.text).toBe("");
  expect(withEarlier(withProgress(anew, { delta: "Hello" }), "Hi there").text).toBe("Hello");
});
