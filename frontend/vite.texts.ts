import { readFileSync, readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import type { Plugin } from "vite";
import languages from "./src/texts/languages.json" with { type: "json" };

/** The languages of a row in a `failures.json`, in this order. */
export const failureLanguages = Object.keys(languages);

/** The languages of a row in a `texts.json`, in this order. English and Czech are in the code. */
export const textLanguages = failureLanguages.filter((language) => language !== "en" && language !== "cs");

const source = fileURLToPath(new URL("src", import.meta.url));

export type Translation = string | Record<string, string>;

const filesNamed = (name: string) =>
  readdirSync(source, { recursive: true, encoding: "utf8" })
    .filter((path) => basename(path) === name)
    .map((path) => join(source, path));

/** Returns all `texts.json` files. Each is beside the code whose texts it translates. */
export const textFiles = () => filesNamed("texts.json");

/** Only French has a space before these signs. Making it non-breaking keeps them from beginning a line. */
const readWords = (file: string) => JSON.parse(readFileSync(file, "utf8").replace(/ (?=[?!;:»])|(?<=«) /g, "\u00a0"));

export const readTexts = (file: string): Record<string, Translation[]> => readWords(file);

/** Returns all `failures.json` files. Each is beside the view that shows these messages of the back end. */
export const failureFiles = () => filesNamed("failures.json");

/** Messages of the back end with their translations, or with another message that has the same ones. */
export type Failures = Record<string, string[] | string>;

export const readFailures = (file: string): Failures => readWords(file);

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
        const { category, ...languages } = readWords(join(topics, file));
        return [file.replace(".json", ""), { category, ...languages[language] }];
      }),
    ),
  };
}

function texts(language: string) {
  const column = textLanguages.indexOf(language);
  const rows = Object.assign({}, ...textFiles().map(readTexts)) as ReturnType<typeof readTexts>;
  return column < 0 ? {} : Object.fromEntries(Object.entries(rows).map(([text, row]) => [text, row[column]]));
}

function failures(language: string) {
  const column = failureLanguages.indexOf(language);
  const rows = Object.assign({}, ...failureFiles().map(readFailures)) as Failures;
  const wordsOf = (row: string | string[] | undefined): string | undefined =>
    typeof row === "string" ? wordsOf(rows[row]) : row?.[column];
  return Object.fromEntries(Object.entries(rows).map(([sentence, row]) => [sentence, wordsOf(row)]));
}

const loaders = (kind: string) =>
  `{${failureLanguages.map((language) => `${language}: () => import("${kind}:${language}")`).join()}}`;

/**
 * Provides one module for each language: `texts:de` with the texts of the interface and the back end's messages, and
 * `guide:de` with the help guide. So a page loads only the language that it shows. `languages` imports any of them.
 */
export const languageModules: Plugin = {
  name: "language-modules",
  resolveId: (id) => (/^(languages|(texts|guide):\w\w)$/.test(id) ? `\0${id}` : undefined),
  load(id) {
    if (id === "\0languages") return `export const texts = ${loaders("texts")}, guides = ${loaders("guide")}`;
    const [, kind, language] = /^\0(texts|guide):(\w\w)$/.exec(id) ?? [];
    if (!kind || !language) return;
    if (kind === "texts") [...textFiles(), ...failureFiles()].forEach((file) => this.addWatchFile(file));
    const content = kind === "guide" ? guide(language) : { texts: texts(language), failures: failures(language) };
    return `export default ${JSON.stringify(content)}`;
  },
};
