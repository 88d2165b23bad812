import type { Token, Tokens } from "marked";
import { expect, test } from "vitest";
import { type ParsedText, readBlocks } from "./blocks";
import type { FormulaToken } from "./formulas";

const text = `# Plan

First *this*, see [the page][1].

- one
- two

  with more
- three

\`\`\`ts
const a = 1;

const b = 2;
\`\`\`

| a | b |
|---|---|
| 1 | 2 |

Heading
---

The end.

[1]: https://example.org
`;

test("text that is streamed letter by letter gives the same blocks as the complete text, and reuses finished ones", () => {
  let read: ParsedText | undefined;
  let firstBlock: unknown;
  for (let length = 1; length <= text.length; length++) {
    read = readBlocks(text.slice(0, length), read);
    if (length === 60) firstBlock = read.blocks[0]!.token;
  }
  const raws = (all: ParsedText) => all.blocks.map(({ token }) => [token.type, token.raw]);
  expect(raws(read!)).toEqual(raws(readBlocks(text)));
  expect(read!.blocks[0]!.token).toBe(firstBlock);
});

test("each part of a long text is parsed as it would be separately, with link definitions at the end", () => {
  const [part, names] = text.split(/(?=\[1\]:)/) as [string, string];
  const separate = readBlocks(text).blocks.map(({ token }) => token);
  const parts = 200;
  const { blocks } = readBlocks(part.repeat(parts) + names);
  expect(blocks.map(({ token }) => token)).toEqual([
    ...Array.from({ length: parts }, () => separate.slice(0, -1)).flat(),
    separate.at(-1),
  ]);
});

test.each([
  ["The area is $\\pi r^2$.", ["\\pi r^2"]],
  ["So \\(a^2 + b^2 = c^2\\) holds", ["a^2 + b^2 = c^2"]],
  ["First:\n\n$$\n\\frac{1}{2}\n$$\n\nThen \\[ x \\]", ["\\frac{1}{2}", "x"]],
  ["It costs $5 to $6, or $7-$8, and **$9**", []],
  ["Write `$HOME` and `$x$`, or $HOME", []],
])("formulas in %j are %j", (text, expected) => {
  const found: string[] = [];
  const look = (tokens: Token[] = []) => {
    for (const token of tokens) {
      if (token.type === "formula") found.push((token as FormulaToken).text);
      if ("tokens" in token) look(token.tokens);
    }
  };
  look(readBlocks(text).blocks.map(({ token }) => token));
  expect(found).toEqual(expected);
});

test("checkboxes are labelled with the text of their item, also in lists with empty lines", () => {
  const labels: unknown[] = [];
  const look = (tokens: Token[] = []) => {
    for (const token of tokens) {
      if (token.type === "checkbox") labels.push((token as Tokens.Generic).label);
      if ("items" in token) look(token.items);
      if ("tokens" in token) look(token.tokens);
    }
  };
  look(
    readBlocks("- [ ] The **hall**\n\n- [x] A band\n\n  of four\n\nThen:\n1. [ ] Cards").blocks.map(
      ({ token }) => token,
    ),
  );
  expect(labels.map((label) => String(label).split("\n")[0])).toEqual(["The hall", "A band", "Cards"]);
});

const countCells = (text: string) =>
  readBlocks(text).blocks.reduce((sum, { token }) => sum + (token.type === "table" ? token.rows.flat().length : 0), 0);

test("deeply nested text and huge tables are not parsed, so that they can't block the page", () => {
  for (const deep of [">".repeat(20_000) + "a", "- ".repeat(10_000) + "a", "**a *b ".repeat(5_000)])
    expect(
      readBlocks(deep)
        .blocks.map(({ token }) => token.raw)
        .join(""),
    ).toBe(deep);
  const row = "|a".repeat(1_000);
  expect(countCells(`${row}\n${row.replace(/a/g, "-")}\n${"a\n".repeat(50_000)}`)).toBe(0);
  expect(countCells(`|a|b|\n|-|-|\n${"|1|2|\n".repeat(3_000)}`)).toBe(6_000);
});

test("a very long paragraph keeps its text, line breaks and bold parts", () => {
  const lines = Array.from({ length: 1_500 }, (_, number) => `line **${number}**`);
  const { blocks } = readBlocks(lines.join("\n"), undefined, true);
  const parts = (blocks[0]!.token as { tokens: Token[] }).tokens;
  expect(blocks).toHaveLength(1);
  expect(parts.filter(({ type }) => type === "strong")).toHaveLength(1_500);
  expect(parts.filter(({ type }) => type === "br")).toHaveLength(1_499);
});
