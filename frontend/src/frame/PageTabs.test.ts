// @vitest-environment happy-dom
import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { type Language, languages, setLanguage } from "../texts";
import { namedPageLinks } from "./PageTabs";
import { pages } from "./pages";

// One entry per key, with its text in each language: English, Czech, then the others in alphabetical order.
const order = ["en", "cs", ...Object.keys(languages).filter((code) => code !== "en" && code !== "cs")] as Language[];
const entries = readFileSync("../src/base/localized_texts.inc", "utf8")
  .split(/^\{"/m)
  .slice(1)
  .map((entry) => [...entry.matchAll(/^\s+"(.*)"/gm)].map(([, text]) => text!));

test.each(order)("every page that the back end's texts name has a link: %s", async (language) => {
  await setLanguage(language);
  const texts = entries.map((entry) => entry[order.indexOf(language)]!).filter((text) => text.includes(" › "));
  expect(texts.length).toBeGreaterThan(0);
  const named = [...namedPageLinks().keys()];
  const lost = texts
    .filter((text) => pages.some((page) => text.includes(`${page.name()} › `)))
    .filter((text) => !named.some((name) => text.includes(name)));
  expect(lost).toEqual([]);
});
