import { readFileSync, readdirSync } from "node:fs";
import { dirname, join } from "node:path";

// Finds the messages for users in the back end's source code. These are texts in a failure, in a record's `error` or a
// similar member, and those that get there within a few steps from a constant, a parameter, a row of a table or another
// function.

interface Source {
  path: string;
  /** The code without comments. Each text is replaced with its index in `texts`, such as `"7"`. */
  code: string;
  texts: { text: string; line: number }[];
  includes: string[];
}

/** Code whose value is a message, or several parts of one. */
interface Expression {
  code: string;
  source: Source;
}

const folder = "../src";
const members = ["error", "diagnostics", "accessNote", "changesError", "waitsBecause"];
const token = /\/\/.*|\/\*[^]*?\*\/|(?<!\w)'(?:\\[^']+|[^'\\])'|R"(\w*)\([^]*?\)\1"|"(?:[^"\\\n]|\\.)*"/g;

function read(path: string): Source {
  const texts: Source["texts"] = [];
  const file = readFileSync(join(folder, path), "utf8");
  const code = file
    .replace(token, (found: string, _: unknown, at: number) => {
      if (!found.endsWith('"')) return found.startsWith("'") ? "0" : "";
      texts.push({ text: found.slice(1, -1).replace(/\\(["\\])/g, "$1"), line: file.slice(0, at).split("\n").length });
      return `"${texts.length - 1}"`;
    })
    // Adjacent string literals are one text.
    .replace(/"(\d+)"(?:\s+"\d+")+/g, (run: string, first: string) => {
      texts[Number(first)]!.text = [...run.matchAll(/\d+/g)].map(([part]) => texts[Number(part)]!.text).join("");
      return `"${first}"`;
    });
  const includes = [...file.matchAll(/^#include "(.+)"/gm)].map(([, header]) => header!);
  return { path, code: code.replace(/\s+/g, " "), texts, includes };
}

/** Returns the code from `from` to one of these signs, or to the end of the enclosing brackets. */
function readUntil(signs: string, code: string, from = 0): string {
  let depth = 0;
  for (let at = from; at < code.length; at++) {
    const sign = code[at]!;
    if (depth === 0 && signs.includes(sign)) return code.slice(from, at);
    if ("([{".includes(sign)) depth++;
    else if (")]}".includes(sign) && depth-- === 0) return code.slice(from, at);
  }
  return code.slice(from);
}

function split(sign: string, code: string): string[] {
  const parts: string[] = [];
  for (let at = 0; at <= code.length; at += parts.at(-1)!.length + 1) parts.push(readUntil(sign, code, at));
  return parts;
}

const codeAfter = (code: string, pattern: RegExp, signs: string) =>
  [...code.matchAll(pattern)].map(({ 0: found, index }) => readUntil(signs, code, index + found.length));

/**
 * Returns a message as it is written in the code, with `{}` for inserted values. Undefined if the code contains no
 * text.
 */
function toMessage({ code, source }: Expression) {
  const parts = split("+", code).map((part) => /^\s*(?:fmt::format\(\s?)?"(\d+)"/.exec(part)?.[1]);
  const first = parts.find(Boolean);
  if (!first) return undefined;
  const text = parts.map((part) => (part ? source.texts[Number(part)]!.text.replace(/\{\w*\}/g, "{}") : "{}")).join("");
  return { text, place: `src/${source.path}:${source.texts[Number(first)]!.line}` };
}

/** Returns the arguments that calls pass for parameters with this name. */
function argumentsOf(name: string, { code }: Source, sources: Source[]): Expression[] {
  const functions = code.matchAll(/(\w+)(?: = \[[^\]]*\])?\s?\(([^(){};]*)\)[^;{}()]*[{:]/g);
  return [...functions].flatMap(([, called, parameters]) => {
    const place = split(",", parameters!).findIndex((one) => new RegExp(`[\\w*&>] [*&]?${name}(?: = .*)?$`).test(one));
    if (place < 0) return [];
    const calls = new RegExp(`\\b${called}(?: \\w+)?[({]`, "g");
    return sources.flatMap((source) =>
      codeAfter(source.code, calls, "").flatMap((list) => {
        const code = split(",", list)[place];
        return code ? [{ code, source }] : [];
      }),
    );
  });
}

/** Returns the expressions that can give an expression its value. */
function findValues({ code, source }: Expression, sources: Source[]): Expression[] {
  const [, , path = "", name, call] = /^([*&]?)((?:\w+(?:\.|->|::))*)(\w+)(\()?/.exec(code) ?? [];
  if (!name || /^(std|base)::/.test(path)) return [];
  const isMember = /\.|->/.test(path);
  const near = [
    source,
    ...sources.filter((other) => other !== source && (call || isMember || other.path.endsWith(".h"))),
  ];
  const found = near.flatMap((place) => {
    const values = call
      ? codeAfter(place.code, new RegExp(`\\b${name}\\([^;{}]*\\)(?: const)? \\{`, "g"), "").flatMap((body) =>
          codeAfter(body, /\breturn\b/g, ";"),
        )
      : codeAfter(place.code, new RegExp(`${isMember ? "[.>]" : "\\b"}${name} = `, "g"), ",;");
    return values.map((value) => ({ code: value, source: place }));
  });
  if (!call && !isMember) found.push(...argumentsOf(name, source, sources));
  // Rows of a table don't name their members, so each text in them counts.
  if (!call && isMember)
    for (const [, value] of source.code.matchAll(/[{,] ?("\d+"|\w+)(?=[,}])/g))
      if (value!.startsWith('"') || source.code.includes(`const char* ${value} = `))
        found.push({ code: value!, source });
  return found;
}

/** Returns the alternatives of a conditional expression, without wrappers such as `std::string`. */
function alternativesOf({ code, source }: Expression): Expression[] {
  const bare = code.trim().replace(/\.c_str\(\)$/, "");
  const inner = /^(?:std::(?:string|move))?[({]/.exec(bare)?.[0];
  if (inner && readUntil("", bare, inner.length).length === bare.length - inner.length - 1)
    return alternativesOf({ code: bare.slice(inner.length, -1), source });
  const [, ...rest] = split("?", bare);
  if (rest.length === 0) return [{ code: bare, source }];
  return split(":", rest.join("?")).flatMap((one) => alternativesOf({ code: one, source }));
}

/** Main files of programs whose messages no user reads: tool servers, and programs for developers. */
const mainFilesOfOtherPrograms = ["app/modes.cpp", "app/headless.cpp", "app/assets/packer/main.cpp"];

/** Returns the files that only those programs use. Their messages reach only agents and developers. */
function filesOfOtherPrograms(sources: Source[]): Set<Source> {
  const names = new Set(sources.map(({ path }) => path));
  const isPartOf = ({ path, code, includes }: Source, header: string) =>
    path === header.replace(/\.h$/, ".cpp") ||
    (dirname(path) === dirname(header) &&
      includes.includes(header) &&
      !names.has(path.replace(/\.cpp$/, ".h")) &&
      !code.includes(" main("));
  const reach = (from: Source[], files: Source[]) => {
    const reached = new Set(from);
    for (const { includes } of reached)
      for (const header of includes)
        for (const next of files) if (next.path === header || isPartOf(next, header)) reached.add(next);
    return reached;
  };
  const mainFiles = sources.filter(({ path }) => mainFilesOfOtherPrograms.includes(path));
  const rest = sources.filter((source) => !mainFiles.includes(source));
  const used = reach(mainFiles, sources);
  const shared = reach(
    rest.filter((source) => !used.has(source)),
    rest,
  );
  return new Set([...used].filter((source) => !shared.has(source)));
}

const readSources = () =>
  readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((path) => /\.(cpp|h)$/.test(path) && path !== "base/failure.h")
    .map(read);

/** A network's reasons for rejecting posts are in the same file as its rules. */
const networks = "promotion/publishing/networks.json";
const readRefusals = () =>
  [...readFileSync(join(folder, networks), "utf8").matchAll(/"(?:refusal|alwaysAsks)": "(.+?)"/g)].map(
    ([, text]) => text!,
  );

/** Returns all texts in the back end's code, including those that no user reads. */
export const readAllTexts = () => [
  ...readSources().flatMap(({ texts }) => texts.map(({ text }) => text)),
  ...readRefusals(),
];

/** Returns the back end's messages for users, with the place where each is written. `{}` stands for inserted values. */
export function readMessages(): Map<string, string> {
  const all = readSources();
  const hidden = filesOfOtherPrograms(all);
  const sources = all.filter((source) => !hidden.has(source));
  const sentences = new Map(readRefusals().map((refusal) => [refusal, `src/${networks}`]));
  let expressions = sources.flatMap((source) => {
    const named = source.texts.flatMap(({ text }, index) => (members.includes(text) ? index : []));
    const places = new RegExp(
      `\\w*Failure[{(]|\\b(?:or_fail|add_notice)\\(|(?:\\["(?:${named.join("|")})"\\]|\\.(?:${members.join("|")})) = |\\{"(?:${named.join("|")})",`,
      "g",
    );
    return codeAfter(source.code, places, ",;").map((code) => ({ code, source }));
  });
  const seen = new Set<string>();
  for (let step = 0; step < 5; step++) {
    const next: Expression[] = [];
    for (const one of expressions.flatMap(alternativesOf)) {
      const key = `${one.source.path} ${one.code}`;
      if (seen.has(key)) continue;
      seen.add(key);
      const sentence = toMessage(one);
      if (!sentence) next.push(...findValues(one, sources));
      else if (/^[A-Z{].* /.test(sentence.text) && !sentences.has(sentence.text))
        sentences.set(sentence.text, sentence.place);
    }
    expressions = next;
  }
  return sentences;
}
