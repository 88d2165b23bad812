import { expect, test } from "vitest";
import { failureLanguages, failureFiles, readFailures } from "../vite.texts";
import { readAllTexts, readMessages } from "./backEndMessages";

const files = failureFiles().map((file) => ({ file: file.replace(/.*\/src\//, "src/"), rows: readFailures(file) }));
const rows = Object.assign({}, ...files.map(({ rows }) => rows)) as ReturnType<typeof readFailures>;
const sentences = [...readMessages()];
const placeholders = (text: string) => [...new Set(text.match(/\{\d\}/g))].sort().join();

test("every error message of the back end is translated into all languages", () => {
  expect(sentences.length).toBeGreaterThan(300);
  const missing = sentences.filter(([sentence]) => !Object.hasOwn(rows, sentence));
  const languages = `["${failureLanguages.join('", "')}"]`;
  const help = `Add each as a line to the failures.json beside the view that shows it, such as src/views/chat/failures.json: "sentence": ${languages}, or "sentence": "another one with the same words"`;
  expect(
    missing.map(([sentence, place]) => `${place}: ${JSON.stringify(sentence)}`),
    help,
  ).toEqual([]);
});

test("every message is translated once, with the same placeholders in all languages", () => {
  const wrong = files.flatMap(({ file, rows: own }) =>
    Object.entries(own).flatMap(([sentence, words]) => {
      const twice = files.filter(({ rows }) => Object.hasOwn(rows, sentence)).length > 1;
      const isWhole =
        typeof words === "string"
          ? Array.isArray(rows[words])
          : words.length === failureLanguages.length &&
            words.every((text) => text && placeholders(text) === placeholders(words[0]!)) &&
            [...words[0]!.matchAll(/\{(\d)\}/g)].every(([, hole]) => Number(hole) + 1 < sentence.split("{}").length);
      return twice || !isWhole ? `${file}: ${sentence}` : [];
    }),
  );
  expect(wrong).toEqual([]);
});

test("there are no translations of messages that the back end no longer has", () => {
  const everything = readAllTexts()
    .join("\n")
    .replace(/\{\w*\}/g, "\n");
  const isWritten = (sentence: string) => sentence.split("{}").every((part) => everything.includes(part));
  // Some rows cover one case of a message, such as what a program reports about a wrong key.
  const general = [...sentences.map(([sentence]) => sentence), ...Object.keys(rows).filter(isWritten)]
    .filter((sentence) => sentence.includes("{}") && sentence.replaceAll("{}", "").length > 12)
    .map((sentence) => sentence.split("{}").map((part) => part.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")))
    .map((parts) => new RegExp(`^${parts.join(".*")}$`, "s"));
  const gone = Object.keys(rows).filter(
    (sentence) => !isWritten(sentence) && !general.some((pattern) => pattern.test(sentence)),
  );
  expect(gone, "Remove or correct these lines in their failures.json").toEqual([]);
});
