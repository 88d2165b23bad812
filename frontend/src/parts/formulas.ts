import type { MarkedOptions, Tokens } from "marked";

export interface FormulaToken extends Tokens.Generic {
  type: "formula";
  /** As TeX. */
  text: string;
  /** It stands on lines of its own. */
  display: boolean;
}

const ownLines = /^(?:\$\$([^]{1,2000}?)\$\$|\\\[([^]{1,2000}?)\\\])[ \t]*(?:\n+|$)/;
const display = /^(?:\$\$([^]{1,2000}?)\$\$|\\\[([^]{1,2000}?)\\\])/;
// "$5 to $6" speaks of money: a formula touches its signs, and no number follows.
const inLine = /^(?:\\\((.+?)\\\)|\$(?![\s$])((?:\\.|[^$\\\n])*?(?:\\.|[^\s$\\]))\$(?!\d))/;

function read(text: string, pattern: RegExp, isDisplay: boolean): FormulaToken | undefined {
  const [raw, first, second] = pattern.exec(text) ?? [];
  return raw ? { type: "formula", raw, text: (first ?? second ?? "").trim(), display: isDisplay } : undefined;
}

const begin = (text: string) => {
  const at = text.search(/\$|\\[([]/);
  return at < 0 ? undefined : at;
};

/** Lets formulas in Markdown be read as such, and not as words with odd signs. */
export const formulas = {
  renderers: {},
  childTokens: {},
  block: [(text) => read(text, ownLines, true)],
  // Asked for each paragraph, with all that follows it.
  startBlock: [(text) => /^(?:\$\$|\\\[)/m.exec(text.split("\n\n", 1)[0]!)?.index],
  inline: [(text) => read(text, display, true) ?? read(text, inLine, false)],
  startInline: [begin],
} satisfies MarkedOptions["extensions"];
