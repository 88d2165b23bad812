import { expect, test } from "vitest";
import type { ActivityEntry } from "./records";
import { type Live, answerOf, joinEntries, stepsOf, withEarlier, withProgress, withoutMarks } from "./live";

const steps = (words: string): ActivityEntry[] => [...words].map((text) => ({ kind: "tool", text, at: 1 }));

test.each([
  ["abc", "", "abc"],
  ["", "abc", "abc"],
  ["ab", "cd", "abcd"],
  ["abcd", "cdef", "abcdef"],
  ["abc", "abcdef", "abcdef"],
  ["abcd", "bc", "abcd"],
])("stored steps %s and newer ones %s are shown once each", (stored, since, all) => {
  expect(joinEntries(steps(stored), steps(since)).map(({ text }) => text)).toEqual([...all]);
});

test.each([
  ["", "abcyz"],
  ["z", "abcyz"],
  ["vwxyz", "abcvwxyz"],
  ["012", "abcyz012"],
])("of very long work the last steps are shown, too: abc, yz and %s", (since, all) => {
  expect(joinEntries(steps("abc"), steps(since), steps("yz")).map(({ text }) => text)).toEqual([...all]);
});

test("what a command printed stands in its step, also when that was stored before", () => {
  const command = { kind: "terminal", text: "make", at: 1, call: "c" };
  const live = withProgress(withProgress({ activity: [] }, { activity: [command] }), {
    printed: { call: "c", text: "done" },
  });
  expect(joinEntries([command], live.activity)).toEqual([{ ...command, printed: "done" }]);

  const again = withProgress(withProgress(live, { activity: [command] }), { printed: { call: "c", text: "new" } });
  expect(again.activity.map(({ printed }) => printed)).toEqual(["done", "new"]);
});

test("an agent that does thousands of things shows the latest ones", () => {
  let live: Live = { activity: [] };
  for (let at = 0; at < 3000; at++) live = withProgress(live, { activity: [{ kind: "tool", text: "make", at }] });
  expect(live.activity).toHaveLength(1000);
  expect(live.activity.at(-1)!.at).toBe(2999);
});

test("a text that begins anew takes the place of all that was sent before, however late that is read", () => {
  const nothing: Live = { activity: [] };
  const joined = withEarlier(withProgress(nothing, { delta: "there" }), "Hi the");
  expect(joined.text).toBe("Hi there");

  const anew = withProgress(joined, { partialOutput: "" });
  expect(anew.text).toBe("");
  expect(withEarlier(withProgress(anew, { delta: "Hello" }), "Hi there").text).toBe("Hello");
});

test("a text that its record tells before its pieces are heard is shown once", () => {
  const nothing: Live = { activity: [] };
  const read = withEarlier(nothing, "Hi there, Ana");
  expect(read.text).toBe("Hi there, Ana");
  const texts: (string | undefined)[] = [];
  let live = read;
  for (const delta of ["there", ", Ana", ", how", " are you"]) texts.push((live = withProgress(live, { delta })).text);
  expect(texts).toEqual(["Hi there, Ana", "Hi there, Ana", "Hi there, Ana, how", "Hi there, Ana, how are you"]);
});

test.each([
  ["retry", true],
  ["file", true],
  ["background", undefined],
])("words come after what the agent did or waited for: %s", (kind, over) => {
  const before = withProgress({ activity: [] }, { activity: [{ kind, text: "…", at: 1 }] });
  expect(before.activity[0]!.over).toBeUndefined();
  expect(withProgress(before, { delta: "Here" }).activity[0]!.over).toBe(over);
});

test("a refusal is shown once, and no answer is taken for one", () => {
  const refusal = "API Error: 529 overloaded";
  expect(answerOf({ output: "", partialOutput: refusal, error: `Claude could not answer: ${refusal}` })).toBe("");
  expect(answerOf({ output: "", partialOutput: "4", error: "The service answered 404." })).toBe("4");
  expect(answerOf({ output: "No", error: "Answer received, but local saving failed: No space" })).toBe("No");
});

test.each([
  ["I switch them on.\n[[tavrel:tools]]\n", "I switch them on."],
  ["I load it. [[tavrel:plugin pdf]]  \nNow", "I load it.\nNow"],
  ["Done so far\n[[tavrel:con", "Done so far"],
  ["See [[tavrel:x](https://example.com)]]", "See [[tavrel:x](https://example.com)]]"],
  ["Write [[tavrel:tools]] there\nto ask", "Write [[tavrel:tools]] there\nto ask"],
])("marks for the program are not shown: %j", (answer, shown) => {
  expect(withoutMarks(answer)).toBe(shown);
});

test("that the folder is being saved is said for as long as that takes", () => {
  const activity = [{ kind: "checkpoint", text: "Saving", at: 2 }];
  const saving = withProgress({ activity: steps("a") }, { activity });
  expect(saving.activity).toHaveLength(2);
  const saved = withProgress(saving, { activity: [] });
  expect(saved.activity).toEqual(steps("a"));
  expect(stepsOf({ activity }, withProgress(saved, { delta: "Here" }))).toMatchObject(steps("a"));
});
