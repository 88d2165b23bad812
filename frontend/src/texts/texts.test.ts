// @vitest-environment happy-dom
import { afterEach, expect, test } from "vitest";
import { Refusal } from "../bridge/call";
import { counted, firstLanguage, setLanguage, t } from ".";
import { explain } from "./problems";

afterEach(() => setLanguage("en"));

test.each<[string, () => string | null, string[], string]>([
  ["a stored choice comes first", () => "pl", ["de-AT"], "pl"],
  ["the first language of the system that Tavrel speaks", () => null, ["ja", "de-AT", "fr"], "de"],
  ["English when none fits", () => null, ["ja"], "en"],
  ["an unknown choice counts as none", () => "xx", ["es"], "es"],
  [
    "Czech when the choice can't be read",
    () => {
      throw new Error("no storage");
    },
    ["de"],
    "cs",
  ],
])("the language at the start: %s", (_, choice, preferred, expected) => {
  expect(firstLanguage(choice, preferred)).toBe(expected);
});

test.each([
  ["en", 1, "1 agent at work"],
  ["en", 5, "5 agents at work"],
  ["cs", 3, "3 agenti pracují"],
  ["cs", 5, "5 agentů pracuje"],
  ["pl", 3, "3 agenty pracują"],
  ["pl", 5, "5 agentów pracuje"],
] as const)("numbers choose the form of the word: %s %i", async (language, count, expected) => {
  await setLanguage(language);
  expect(
    counted(
      count,
      ["{0} agent at work", "{0} agents at work"],
      ["{0} agent pracuje", "{0} agenti pracují", "{0} agentů pracuje"],
    ),
  ).toBe(expected);
});

test("a text that a table lacks stays English", async () => {
  await setLanguage("de");
  expect(t("Nobody has " + "translated {0}", "–", "this")).toBe("Nobody has translated this");
});

test("the back end's sentences reach the person in fitting words", async () => {
  await setLanguage("cs");
  expect(explain(new Refusal("Cannot open Explorer"))).toBe("Správce souborů se nepodařilo otevřít.");
  expect(explain(new Refusal("Choose a project"))).toBe("Choose a project");
  expect(
    explain("Claude reported an unsuccessful result: Overloaded. Any reported token measurements were retained."),
  ).toBe("Claude nemohl odpovědět: Overloaded");
  expect(
    explain(
      "Official CLI exited with no exit code and did not confirm completion. CLI said: unexpected status 401 Unauthorized: no",
    ),
  ).toBe("Codex už toto přihlášení nepřijímá. Připojte účet znovu.");
});
