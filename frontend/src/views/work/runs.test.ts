// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import type { Task } from "../../bridge/records";
import { type Language, languages, setLanguage } from "../../texts";
import { runTitle, continuePrompt } from "./runs";

const names = new Map([["tea", "A price list for tea"]]);

test.each([
  ["Hi Ben, write a letter to Ann", { prompt: "Hi Ben,\n\nwrite a letter\nto Ann" }],
  ["Write a letter", { prompt: "[Continuation 1] Go on", chatPrompt: "Write a letter" }],
  ["Look here", { prompt: "Ann writes:\n\nLook here", askedBy: { name: "Ann" } }],
  ["A price list for tea", { prompt: "Continue where you left off." }],
  ["Continue where you left off.", { prompt: "Continue where you left off.", conversationId: "unknown" }],
  ["No text", { prompt: " " }],
])("%s", (name, task) => {
  expect(runTitle({ conversationId: "tea", ...task } as unknown as Task, names)).toBe(name);
});

test.each(Object.keys(languages) as Language[])(
  "the back end knows the request to continue in every language: %s",
  async (language) => {
    await setLanguage(language);
    expect(readFileSync("../src/base/localized_texts.inc", "utf8")).toContain(`"${continuePrompt()}"`);
  },
);
