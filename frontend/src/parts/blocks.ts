import { Lexer, type Token, type TokensList } from "marked";
import { formulas } from "./formulas";

export interface Block {
  token: Token;
  /** Where the block begins in the whole text. */
  start: number;
}

export interface ReadText {
  text: string;
  blocks: Block[];
  links: TokensList["links"];
}

/** What comes later can still change these last blocks (a list goes on, a line becomes a heading). */
const unsettled = 2;

/** Reads a text into blocks. Of a text that has grown since `earlier`, only the end is read again. */
export function readBlocks(text: string, earlier?: ReadText, breaks = false): ReadText {
  const kept = earlier && text.startsWith(earlier.text) ? earlier.blocks.slice(0, -unsettled) : [];
  const last = kept.at(-1);
  let start = last ? last.start + last.token.raw.length : 0;
  const lexer = new Lexer({ gfm: true, breaks, extensions: formulas });
  lexer.tokens.links = kept.length > 0 ? { ...earlier!.links } : {};
  const blocks = [...kept];
  for (const token of lexer.lex(text.slice(start))) {
    if (token.type !== "space") blocks.push({ token, start });
    start += token.raw.length;
  }
  return { text, blocks, links: lexer.tokens.links };
}
