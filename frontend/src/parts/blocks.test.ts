import { expect, test } from "vitest";
import { type ReadText, readBlocks } from "./blocks";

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

test("a text that grows letter by letter ends as if it had been read at once, and keeps what is done", () => {
  let read: ReadText | undefined;
  let firstBlock: unknown;
  for (let length = 1; length <= text.length; length++) {
    read = readBlocks(text.slice(0, length), read);
    if (length === 60) firstBlock = read.blocks[0]!.token;
  }
  const raws = (all: ReadText) => all.blocks.map(({ token }) => [token.type, token.raw]);
  expect(raws(read!)).toEqual(raws(readBlocks(text)));
  expect(read!.blocks[0]!.token).toBe(firstBlock);
});
