// @vitest-environment happy-dom
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { matchRoute } from "../src/frame/pageLookup";
import { partName } from "../src/frame/page";
import { languages, setLanguage, t } from "../src/texts";
import type { Language } from "../src/texts";
import { readTask } from "../src/texts/days";
import { loadGuide, parseStep, searchGuide } from "../src/views/help/guide";

// Users who follow a guide look for its words in the window, so these have to be the same.

const guideFile = join("views", "help", "guide.ts");
const textCalls = /\b(?:t\(|counted\([^[]*\[\s*"(?:[^"\\]|\\.)*",)\s*("(?:[^"\\]|\\.)*")(?:,\s*("(?:[^"\\]|\\.)*"))?/g;
/** English and Czech versions of all texts in the pages. */
const pageTexts = new Map<string, string>();
for (const path of readdirSync("src", { recursive: true, encoding: "utf8" })) {
  if (!/\.tsx?$/.test(path) || path.includes(".test.") || path === guideFile) continue;
  for (const [, english, czech] of readFileSync(join("src", path), "utf8").matchAll(textCalls))
    pageTexts.set(JSON.parse(english!), czech ? JSON.parse(czech) : "");
}

test("the help guide names buttons and pages like the pages do", () => {
  const named = [...readFileSync(join("src", guideFile), "utf8").matchAll(textCalls)].map(([, english]) =>
    JSON.parse(english!),
  );
  expect(named.length).toBeGreaterThan(80);
  expect(named.filter((text) => !pageTexts.has(text))).toEqual([]);
});

const quoted = /[“„«‘]([^“”„«»‘’]+)[”“»’]/g;
/** Whether a quoted word is in no page: a day typed at the end of a task, or the end of a model's name in Ollama. */
const isFromElsewhere = (word: string) => readTask(`Tea ${word}`).due !== undefined || word === "cloud";

test.each(Object.keys(languages) as Language[])(
  "every page and quoted text in the help guide exists: %s",
  async (language) => {
    await setLanguage(language);
    const words = new Set([...pageTexts].map(([english, czech]) => t(english, czech)));
    const missing: string[] = [];
    for (const [id, { s, n = "" }] of Object.entries((await loadGuide(language)).a)) {
      for (const { text, href } of [...s, n].flatMap(parseStep)) {
        if (href) {
          const [place = "", ...rest] = href.replace("#/", "").split("/");
          const { page, part } = matchRoute({ page: place, rest });
          const names = [page.name(), partName(page, part), `${page.name()} › ${partName(page, part)}`];
          if (!names.includes(text)) missing.push(`${id}: ${text}`);
        }
        for (const word of [...text.matchAll(quoted)].map(([, word]) => word!.trim()))
          if (!words.has(word) && !isFromElsewhere(word)) missing.push(`${id}: ${word}`);
      }
    }
    expect(missing).toEqual([]);
  },
);

test.each(Object.keys(languages) as Language[])(
  "the help guide has topics about emails and updates: %s",
  async (language) => {
    const guide = await loadGuide(language);
    const found = (search: string) => searchGuide(guide, search).map(([id]) => id);
    expect(found("email")).toContain("mail");
    expect(found("update")).toContain("problems");
  },
);

test("a topic is found by other forms of its words, but not by other words", async () => {
  const guide = await loadGuide("en");
  const found = (search: string) => searchGuide(guide, search).map(([id]) => id);
  expect(found("permissions")).toContain("agent-rights");
  expect(found("helicopter")).toEqual([]);
});
