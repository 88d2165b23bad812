import { expect, test } from "vitest";
import type { ActivityEntry } from "./records";
import { joinEntries } from "./live";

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
