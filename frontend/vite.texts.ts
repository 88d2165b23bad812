import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";

/** The languages of a row in a `texts.json`, in this order. English and Czech stand in the code. */
export const translated = ["de", "es", "fr", "it", "nl", "pl", "pt"];

const source = fileURLToPath(new URL("src", import.meta.url));

export type Translation = string | Record<string, string>;

/** Every `texts.json`: each stands beside the code whose texts it translates. */
export const textFiles = () =>
  readdirSync(source, { recursive: true, encoding: "utf8" })
    .filter((path) => /(^|\/)texts\.json$/.test(path))
    .map((path) => join(source, path));

export const readTexts = (file: string): Record<string, Translation[]> => JSON.parse(readFileSync(file, "utf8"));

const topics = join(source, "views/help/topics");

function guide(language: string) {
  const categories = JSON.parse(readFileSync(join(source, "views/help/categories.json"), "utf8"));
  const files = readdirSync(topics).sort();
  return {
    cats: Object.fromEntries(
      Object.entries<Record<string, string>>(categories).map(([id, names]) => [id, names[language]]),
    ),
    a: Object.fromEntries(
      files.map((file) => {
        const { category, ...languages } = JSON.parse(readFileSync(join(topics, file), "utf8"));
        return [file.replace(".json", ""), { category, ...languages[language] }];
      }),
    ),
  };
}

/**
 * Makes one module for each language, `texts:de` with the translations of the interface and `guide:de` with the help
 * guide, so that a page loads only the language that it shows.
 */
export const languageModules: Plugin = {
  name: "language-modules",
  resolveId: (id) => (/^(texts|guide):\w\w$/.test(id) ? `\0${id}` : undefined),
  load(id) {
    const [, kind, language] = /^\0(texts|guide):(\w\w)$/.exec(id) ?? [];
    if (!kind || !language) return;
    if (kind === "guide") return `export default ${JSON.stringify(guide(language))}`;
    const files = textFiles();
    files.forEach((file) => this.addWatchFile(file));
    const column = translated.indexOf(language);
    const table = Object.assign(
      {},
      ...files.map((file) =>
        Object.fromEntries(Object.entries(readTexts(file)).map(([text, row]) => [text, row[column]])),
      ),
    );
    return `export default ${JSON.stringify(table)}`;
  },
};
