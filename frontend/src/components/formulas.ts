import type { MarkedOptions, Tokens } from "marked";

export interface FormulaToken extends Tokens.Generic {
  type: "formula";
  /** TeX source. */
  text: string;
  /** Whether the formula has its own lines. */
  display: boolean;
}

const ownLines = /^(?:\$\$([^]{1,2000}?)\$\$|\\\[([^]{1,2000}?)\\\])[ \t]*(?:\n+|$)/;
const display = /^(?:\$\$([^]{1,2000}?)\$\$|\\\[([^]{1,2000}?)\\\])/;
// Ignores amounts such as "$5 to $6": a formula has no space inside its dollar signs and no digit after them.
const inLine = /^(?:\\\((.+?)\\\)|\$(?![\s$])((?:\\.|[^$\\\n])*?(?:\\.|[^\s$\\]))\$(?!\d))/;

function parseFormula(text: string, pattern: RegExp, isDisplay: boolean): FormulaToken | undefined {
  const [raw, first, second] = pattern.exec(text) ?? [];
  return raw ? { type: "formula", raw, text: (first ?? second ?? "").trim(), display: isDisplay } : undefined;
}

const findFormula = (text: string) => {
  const at = text.search(/\$|\\[([]/);
  return at < 0 ? undefined : at;
};

/** Extends the Markdown parser with TeX formulas. */
export const formulas = {
  renderers: {},
  childTokens: {},
  block: [(text) => parseFormula(text, ownLines, true)],
  // Called for every paragraph with the whole rest of the text.
  startBlock: [(text) => /^(?:\$\$|\\\[)/m.exec(text.split("\n\n", 1)[0]!)?.index],
  inline: [(text) => parseFormula(text, display, true) ?? parseFormula(text, inLine, false)],
  startInline: [findFormula],
} satisfies MarkedOptions["extensions"];
