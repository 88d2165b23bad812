// @vitest-environment node
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import kit from "../../src/promotion/kit/manifest.json";
import { readTexts, textFiles, textLanguages } from "../vite.texts";

const literal = /"((?:[^"\\]|\\.)*)"/.source;
const single = new RegExp(`\\bt\\(\\s*${literal}`, "g");
const plural = new RegExp(`\\bcounted\\([^[]*\\[\\s*${literal},\\s*${literal}`, "g");

const code = readdirSync("src", { recursive: true, encoding: "utf8" })
  .filter((path) => /\.tsx?$/.test(path) && !path.includes(".test."))
  .map((path) => ({ path, text: readFileSync(join("src", path), "utf8").replace(/\/\*[^]*?\*\//g, "") }));

const usedTexts = new Map<string, string>();
for (const { path, text } of code) {
  for (const [, english] of text.matchAll(single)) usedTexts.set(JSON.parse(`"${english}"`), path);
  for (const [, , many] of text.matchAll(plural)) usedTexts.set(JSON.parse(`"${many}"`), path);
}
for (const { en } of kit.topics) usedTexts.set(en, "views/guides/guides.ts");

const rows = Object.assign({}, ...textFiles().map(readTexts)) as ReturnType<typeof readTexts>;
const placeholders = (text: string) =>
  [...text.matchAll(/\{\d\}/g)]
    .map(([hole]) => hole)
    .sort()
    .join();

test("every text has its translations, in the texts.json beside the code", () => {
  const missing = [...usedTexts].filter(
    ([text]) => rows[text]?.length !== textLanguages.length || rows[text].some((part) => !part),
  );
  expect(missing.map(([text, path]) => `${path}: ${text}`)).toEqual([]);
});

test("an English text has the same translation everywhere", () => {
  const meanings = new Map<string, Set<string>>();
  const addMeaning = (english: string, meaning: string) =>
    meanings.set(english, new Set([...(meanings.get(english) ?? []), meaning]));
  for (const { text } of code)
    for (const [, english, czech] of text.matchAll(new RegExp(`\\bt\\(\\s*${literal},\\s*${literal}`, "g")))
      addMeaning(english!, czech!);
  const several = ([, said]: [string, Set<string>]) => said.size > 1;
  expect([...meanings].filter(several)).toEqual([]);

  meanings.clear();
  for (const file of textFiles())
    for (const [english, row] of Object.entries(readTexts(file))) addMeaning(english, JSON.stringify(row));
  expect([...meanings].filter(several)).toEqual([]);
});

test("there are no translations of removed texts", () => {
  expect(Object.keys(rows).filter((text) => !usedTexts.has(text))).toEqual([]);
});

test("translations have the same placeholders as the text", () => {
  const wrong = Object.entries(rows).filter(([text, row]) =>
    row.some((part) =>
      (typeof part === "string" ? [part] : Object.values(part)).some(
        (form) => placeholders(form) !== placeholders(text),
      ),
    ),
  );
  expect(wrong.map(([text]) => text)).toEqual([]);
});

test("the help guide has every topic in every language, and refers only to existing buttons and pages", () => {
  const topics = "src/views/help/topics";
  const names = readFileSync("src/views/help/guide.ts", "utf8");
  for (const file of readdirSync(topics)) {
    const { category, ...languages } = JSON.parse(readFileSync(join(topics, file), "utf8"));
    expect(category, file).toBeTruthy();
    expect(Object.keys(languages).sort(), file).toEqual(["cs", "en", ...textLanguages].sort());
    for (const { t, s } of Object.values<{ t: string; s: string[] }>(languages)) {
      expect(t, file).toBeTruthy();
      expect(s.length, file).toBe(languages.en.s.length);
      for (const [, name] of s.join(" ").matchAll(/\{(\w+)\}/g)) expect(names, file).toContain(`  ${name}: () =>`);
    }
  }
});
