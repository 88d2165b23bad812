// @vitest-environment happy-dom
import { afterEach, expect, test } from "vitest";
import { BackendError } from "../bridge/call";
import { counted, detectLanguage, formatAgo, formatDuration, truncate, localeOf, setLanguage, t } from ".";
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
  expect(detectLanguage(choice, preferred)).toBe(expected);
});

test.each([
  ["en", 1, "1 agent at work"],
  ["en", 5, "5 agents at work"],
  ["cs", 3, "3 agenti pracují"],
  ["cs", 5, "5 agentů pracuje"],
  ["pl", 3, "3 agenci pracują"],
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

test.each([
  ["en", "en-US", "Jan 31"],
  ["en", "cs-CZ", "31 Jan"],
  ["de", "en-US", "31. Jan."],
])("a date in %s on a system set to %s reads %s", (language, system, expected) => {
  const format = new Intl.DateTimeFormat(localeOf(language, system), { day: "numeric", month: "short" });
  expect(format.format(new Date(2026, 0, 31))).toBe(expected);
});

test("a duration is rounded as a whole", async () => {
  await setLanguage("en");
  expect([59.7, 3599, 7190].map(formatDuration)).toEqual(["1 min", "1 hr 0 min", "2 hr 0 min"]);
});

test.each([
  ["Ada", "Ada"],
  ["Letters to the regulars, and to those who were once", "Letters to the regulars, and…"],
  ["Donaudampfschifffahrtsgesellschaft", "Donaudampfschifffahrtsgesellsc…"],
  ["https://bakery.example/orders/2026", "https://bakery.example/orders/…"],
  ["🫖".repeat(31), `${"🫖".repeat(30)}…`],
])("a long name is truncated after a word: %s", (name, short) => {
  expect(truncate(name, 30)).toBe(short);
});

test("a text without a translation stays English", async () => {
  await setLanguage("de");
  expect(t("Nobody has " + "translated {0}", "–", "this")).toBe("Nobody has translated this");
});

test.each([
  ["Cannot open Explorer", "Správce souborů se nepodařilo otevřít."],
  ["Nobody has written words for this", "Nobody has written words for this"],
  [
    "Claude reported an unsuccessful result: Overloaded. Any reported token measurements were retained.",
    "Claude nemohl odpovědět: Overloaded",
  ],
  [
    "Official CLI exited with no exit code and did not confirm completion. CLI said: unexpected status 401 Unauthorized: no",
    "Codex už toto přihlášení nepřijímá. Připojte účet znovu.",
  ],
  [
    "Gemini reported an unsuccessful result: [API Error: exception TypeError: fetch failed sending request].",
    "Služba není dosažitelná. Je tento počítač připojený k internetu?",
  ],
  ["Restore point failed: File not found", "Bod obnovy se nepodařilo vytvořit: Soubor už tam není."],
  [
    "Restore point failed: fatal: not a git repository: '/profile/checkpoints/1'",
    "Bod obnovy nejde přečíst, proto se nic nezměnilo.",
  ],
])("the back end's message “%s” is shown as “%s”", async (sentence, words) => {
  await setLanguage("cs");
  expect(explain(new BackendError(sentence))).toBe(words);
});

test("the placeholder for hidden credentials is translated", async () => {
  await setLanguage("pl");
  expect(explain(new BackendError("File [skryto] is missing"))).toBe("File [ukryto] is missing");
});

test("only the previous calendar day is called yesterday", () => {
  const at = (day: number, hour: number) => new Date(2026, 10, day, hour).getTime() / 1000;
  expect([at(15, 9), at(14, 18)].map((then) => formatAgo(then, at(16, 10)))).toEqual(["yesterday", "2 days ago"]);
});
