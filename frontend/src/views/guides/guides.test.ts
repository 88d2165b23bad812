// @vitest-environment happy-dom
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import kit from "../../../../src/promotion/kit/manifest.json";
import { allGuides, findGuides, textOf } from "./guides";
import { toolNames } from "./userText";

const promotionFolder = "../src/promotion";
const known = readdirSync(promotionFolder, { recursive: true, encoding: "utf8" })
  .filter((path) => /\.(cpp|json|txt)$/.test(path) && !path.startsWith("kit/"))
  .map((path) => readFileSync(join(promotionFolder, path), "utf8"))
  .join("\n");

test("guides refer only to existing tools, values and guides", () => {
  const topics = kit.topics.map(({ id }) => id);
  const unknown = allGuides().flatMap(({ id, text }) =>
    [...text.matchAll(/`([^`]*)`/g)]
      .map(([, name]) => name!)
      .filter((name) => !topics.includes(name) && !known.includes(`"${name}"`))
      .map((name) => `${id}: ${name}`),
  );
  expect(unknown).toEqual([]);
  const catalogue: { name: string }[] = JSON.parse(
    readFileSync(`${promotionFolder}/tools/texts/catalogue.json`, "utf8"),
  );
  expect(Object.keys(toolNames).sort()).toEqual(catalogue.map(({ name }) => name).sort());
});

test("every guide is in exactly one group, and its text for users contains no tool names", () => {
  const shown = findGuides(allGuides(), "").flatMap(({ guides }) => guides.map(({ id }) => id));
  expect(shown.sort()).toEqual(kit.topics.map(({ id }) => id).sort());
  const names = new RegExp(`\`|\\*{4}|${Object.keys(toolNames).join("|")}`);
  const strange = allGuides().filter((guide) => names.test(textOf(guide)));
  expect(strange.map(({ id }) => id)).toEqual([]);
});

test("a search ranks matches in titles first, and ignores accents", () => {
  const guides = [
    { id: "strategy", title: "Plans", text: "A café that bakes" },
    { id: "posting-schedule", title: "Rhythm", text: "" },
    { id: "seo", title: "Cafés", text: "" },
  ];
  expect(findGuides(guides, " CAFE ").map(({ guides }) => guides.map(({ id }) => id))).toEqual([["seo"], ["strategy"]]);
});
