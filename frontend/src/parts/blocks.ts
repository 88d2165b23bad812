import { Lexer, type Token, Tokenizer, type TokensList } from "marked";
import { extensions, mend } from "./habits";
import { reveal } from "./reveal";
import { showUnseen } from "./unseen";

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

/** More than people write. Whoever answers could write such a text, which would hold the page up for minutes or end it. */
const deepest = 12;
const longestPiece = 5_000;
const mostCells = 20_000;

/** Where a paragraph can be cut: what is bold or a link is rarely longer than a line. */
function endOfPiece(text: string) {
  if (text.length <= longestPiece) return text.length;
  const line = text.lastIndexOf("\n", longestPiece);
  return line > 0 ? line : Math.max(text.lastIndexOf(" ", longestPiece), 0) || longestPiece;
}

class Reader extends Lexer {
  #depth = 0;

  override blockTokens(text: string, tokens?: Token[], isCut?: boolean): Token[];
  override blockTokens(text: string, tokens?: TokensList, isCut?: boolean): TokensList;
  override blockTokens(text: string, tokens: Token[] = [], isCut?: boolean) {
    return this.#read(text, tokens, () => super.blockTokens(text, tokens, isCut));
  }

  override inlineTokens(text: string, tokens: Token[] = []) {
    return this.#read(text, tokens, () => {
      for (let rest = text; rest; rest = rest.slice(endOfPiece(rest)))
        super.inlineTokens(rest.slice(0, endOfPiece(rest)), tokens);
    });
  }

  /** What lies too deep stays as it was written. */
  #read(text: string, tokens: Token[], read: () => void) {
    if (this.#depth === deepest) tokens.push({ type: "text", raw: text, text });
    else {
      this.#depth++;
      read();
      this.#depth--;
    }
    return tokens;
  }
}

/** Short lines count as whole rows, so that a small text could make millions of cells. */
class Tables extends Tokenizer {
  override table(text: string) {
    const table = this.rules.block.table.exec(text)?.[0] ?? "";
    const cells = table.split("\n").length * table.split("\n", 1)[0]!.split("|").length;
    return cells > Math.max(mostCells, table.length) ? undefined : super.table(text);
  }
}

/** Where links lead stands beside them then, not somewhere out of sight. */
class WithoutNamedLinks extends Tables {
  override def() {
    return undefined;
  }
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

/** Reads a text whose every word a person has to judge. */
export function readWhole(text: string): ReadText {
  const read = readBlocks(showUnseen(text), undefined, false, new WithoutNamedLinks());
  for (const { token } of read.blocks) reveal(token);
  return { ...read, text };
}

/** Reads a text into blocks. Of a text that has grown since `earlier`, only the end is read again. */
export function readBlocks(text: string, earlier?: ReadText, breaks = false, tokenizer = new Tables()): ReadText {
  const kept = earlier && text.startsWith(earlier.text) ? earlier.blocks.slice(0, -unsettled) : [];
  const last = kept.at(-1);
  let start = last ? last.start + last.token.raw.length : 0;
  const lexer = new Reader({ gfm: true, breaks, extensions, tokenizer });
  quick ??= quickRules(tokenizer.rules);
  Object.assign(tokenizer.rules, quick);
  lexer.tokens.links = kept.length > 0 ? { ...earlier!.links } : {};
  const blocks = [...kept];
  for (const token of lexer.lex(text.slice(start))) {
    mend(token);
    if (token.type !== "space") blocks.push({ token, start });
    start += token.raw.length;
  }
  return { text, blocks, links: lexer.tokens.links };
}
