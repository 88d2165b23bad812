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

function readOn(text: string, earlier: ReadText | undefined, breaks: boolean): ReadText {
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

/** For each block WebKit looks through all the text that is left: in a long answer that took seconds. */
const piece = 5_000;

/** Reads a text into blocks. Of a text that has grown since `earlier`, only the end is read again. */
export function readBlocks(text: string, earlier?: ReadText, breaks = false): ReadText {
  let read = earlier;
  for (let end = (earlier?.text.length ?? 0) + piece; end < text.length; end += piece)
    read = readOn(text.slice(0, end), read, breaks);
  const whole = readOn(text, read, breaks);
  // What links are called can stand behind them.
  const isNamedLater = !earlier && read && Object.keys(whole.links).length > 0;
  return isNamedLater ? readOn(text, undefined, breaks) : whole;
}
