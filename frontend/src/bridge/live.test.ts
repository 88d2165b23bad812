import { expect, test } from "vitest";
import type { ActivityEntry } from "./records";
import { type LiveData, answerOf, mergeSteps, stepsOf, withEarlierText, withProgress, removeMarkers } from "./live";

const steps = (words: string): ActivityEntry[] => [...words].map((text) => ({ kind: "tool", text, at: 1 }));

test.each([
  ["abc", "", "abc"],
  ["", "abc", "abc"],
  ["ab", "cd", "abcd"],
  ["abcd", "cdef", "abcdef"],
  ["abc", "abcdef", "abcdef"],
  ["abcd", "bc", "abcd"],
])("stored steps %s and newer ones %s are shown once each", (stored, since, all) => {
  expect(mergeSteps(steps(stored), steps(since)).map(({ text }) => text)).toEqual([...all]);
});

test.each([
  ["", "abcyz"],
  ["z", "abcyz"],
  ["vwxyz", "abcvwxyz"],
  ["012", "abcyz012"],
])("the last steps of very long work are shown, too: abc, yz and %s", (since, all) => {
  expect(mergeSteps(steps("abc"), steps(since), steps("yz")).map(({ text }) => text)).toEqual([...all]);
});

test("a command's output is added to its step, even if that is already stored", () => {
  const command = { kind: "terminal", text: "make", at: 1, call: "c" };
  const live = withProgress(withProgress({ activity: [] }, { activity: [command] }), {
    printed: { call: "c", text: "done" },
  });
  expect(mergeSteps([command], live.activity)).toEqual([{ ...command, printed: "done" }]);

  const again = withProgress(withProgress(live, { activity: [command] }), { printed: { call: "c", text: "new" } });
  expect(again.activity.map(({ printed }) => printed)).toEqual(["done", "new"]);
});

test("only the latest thousand steps are kept", () => {
  let live: LiveData = { activity: [] };
  for (let at = 0; at < 3000; at++) live = withProgress(live, { activity: [{ kind: "tool", text: "make", at }] });
  expect(live.activity).toHaveLength(1000);
  expect(live.activity.at(-1)!.at).toBe(2999);
});

test("a restarted answer replaces all earlier text, even if that is loaded later", () => {
  const nothing: LiveData = { activity: [] };
  const joined = withEarlierText(withProgress(nothing, { delta: "there" }), "Hi the");
  expect(joined.text).toBe("Hi there");

  const restarted = withProgress(joined, { partialOutput: "" });
  expect(restarted.text).toBe("");
  expect(withEarlierText(withProgress(restarted, { delta: "Hello" }), "Hi there").text).toBe("Hello");
});

test("text that the record already contains is not repeated by later events", () => {
  const nothing: LiveData = { activity: [] };
  const read = withEarlierText(nothing, "Hi there, Ana");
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
])("new text ends the last step, unless that runs in the background: %s", (kind, over) => {
  const before = withProgress({ activity: [] }, { activity: [{ kind, text: "…", at: 1 }] });
  expect(before.activity[0]!.over).toBeUndefined();
  expect(withProgress(before, { delta: "Here" }).activity[0]!.over).toBe(over);
});

test("an error that was sent as the answer is shown only as the error", () => {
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
])("markers for Tavrel are removed from answers: %j", (answer, shown) => {
  expect(removeMarkers(answer)).toBe(shown);
});

test("the step for the restore point is shown until that exists", () => {
  const activity = [{ kind: "checkpoint", text: "Saving", at: 2 }];
  const saving = withProgress({ activity: steps("a") }, { activity });
  expect(saving.activity).toHaveLength(2);
  const saved = withProgress(saving, { activity: [] });
  expect(saved.activity).toEqual(steps("a"));
  expect(stepsOf({ activity }, withProgress(saved, { delta: "Here" }))).toMatchObject(steps("a"));
});
