import { Lexer, type Token, Tokenizer, type TokensList } from "marked";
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

/** A rule for the beginning of a text. Where it doesn't fit there, WebKit would look through all that is left. */
class AtStart extends RegExp {
  constructor(rule: RegExp) {
    super(rule, `${rule.flags}y`);
  }
  override exec(text: string) {
    this.lastIndex = 0;
    return super.exec(text);
  }
}

type Rules = Tokenizer["rules"];
let quick: Pick<Rules, "block" | "other"> | undefined;

function quickRules({ block, other }: Rules) {
  const rules = Object.entries(block).map(([name, rule]) => [
    name,
    rule instanceof RegExp && rule.source.startsWith("^") ? new AtStart(rule) : rule,
  ]);
  const listItemRegex: typeof other.listItemRegex = (bullet) => new AtStart(other.listItemRegex(bullet));
  return { block: Object.fromEntries(rules) as typeof block, other: { ...other, listItemRegex } };
}

/** Reads a text into blocks. Of a text that has grown since `earlier`, only the end is read again. */
export function readBlocks(text: string, earlier?: ReadText, breaks = false): ReadText {
  const kept = earlier && text.startsWith(earlier.text) ? earlier.blocks.slice(0, -unsettled) : [];
  const last = kept.at(-1);
  let start = last ? last.start + last.token.raw.length : 0;
  const tokenizer = new Tokenizer();
  const lexer = new Lexer({ gfm: true, breaks, extensions: formulas, tokenizer });
  quick ??= quickRules(tokenizer.rules);
  Object.assign(tokenizer.rules, quick);
  lexer.tokens.links = kept.length > 0 ? { ...earlier!.links } : {};
  const blocks = [...kept];
  for (const token of lexer.lex(text.slice(start))) {
    if (token.type !== "space") blocks.push({ token, start });
    start += token.raw.length;
  }
  return { text, blocks, links: lexer.tokens.links };
}
