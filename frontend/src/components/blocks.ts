import { Lexer, type Token, Tokenizer, type TokensList } from "marked";
import { extensions, applyExtensions } from "./markdownExtensions";
import { revealHidden } from "./revealHidden";
import { markInvisible } from "./invisibleCharacters";

export interface Block {
  token: Token;
  /** Offset in the whole text. */
  start: number;
}

export interface ParsedText {
  text: string;
  blocks: Block[];
  links: TokensList["links"];
}

/** Limits that no normal text reaches. A crafted text beyond them could block the page for minutes or crash it. */
const maxDepth = 12;
const maxPieceLength = 5_000;
const maxCells = 20_000;

/**
 * Returns where to split a long paragraph: at a line break if possible, since bold text and links rarely span lines.
 */
function endOfPiece(text: string) {
  if (text.length <= maxPieceLength) return text.length;
  const line = text.lastIndexOf("\n", maxPieceLength);
  return line > 0 ? line : Math.max(text.lastIndexOf(" ", maxPieceLength), 0) || maxPieceLength;
}

class DepthLimitedLexer extends Lexer {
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

  /** Leaves text that is nested too deeply unparsed. */
  #read(text: string, tokens: Token[], read: () => void) {
    if (this.#depth === maxDepth) tokens.push({ type: "text", raw: text, text });
    else {
      this.#depth++;
      read();
      this.#depth--;
    }
    return tokens;
  }
}

/**
 * Rejects tables that are too large. Short lines count as whole rows, so a small text could create millions of cells.
 */
class TableLimitedTokenizer extends Tokenizer {
  override table(text: string) {
    const table = this.rules.block.table.exec(text)?.[0] ?? "";
    const cells = table.split("\n").length * table.split("\n", 1)[0]!.split("|").length;
    return cells > Math.max(maxCells, table.length) ? undefined : super.table(text);
  }
}

/** Ignores link definitions, so that the target of each link is shown beside it and not somewhere out of sight. */
class InlineLinksTokenizer extends TableLimitedTokenizer {
  override def() {
    return undefined;
  }
}

/** Number of last blocks that later text can still change: a list continues, a line becomes a heading. */
const reparsedBlockCount = 2;

/**
 * A regular expression that only matches at the beginning. Without the sticky flag, WebKit would search the whole rest
 * of the text.
 */
class StickyRegExp extends RegExp {
  constructor(rule: RegExp) {
    super(rule, `${rule.flags}y`);
  }
  override exec(text: string) {
    this.lastIndex = 0;
    return super.exec(text);
  }
}

type Rules = Tokenizer["rules"];
let stickyRules: Pick<Rules, "block" | "other"> | undefined;

function makeRulesSticky({ block, other }: Rules) {
  const rules = Object.entries(block).map(([name, rule]) => [
    name,
    rule instanceof RegExp && rule.source.startsWith("^") ? new StickyRegExp(rule) : rule,
  ]);
  const listItemRegex: typeof other.listItemRegex = (bullet) => new StickyRegExp(other.listItemRegex(bullet));
  return { block: Object.fromEntries(rules) as typeof block, other: { ...other, listItemRegex } };
}

/** Parses a text that the user has to approve. Shows everything that formatting would hide. */
export function readForApproval(text: string): ParsedText {
  const read = readBlocks(markInvisible(text), undefined, false, new InlineLinksTokenizer());
  for (const { token } of read.blocks) revealHidden(token);
  return { ...read, text };
}

/** Parses Markdown into blocks. If the text has grown since `earlier`, only its end is parsed again. */
export function readBlocks(
  text: string,
  earlier?: ParsedText,
  breaks = false,
  tokenizer = new TableLimitedTokenizer(),
): ParsedText {
  const kept = earlier && text.startsWith(earlier.text) ? earlier.blocks.slice(0, -reparsedBlockCount) : [];
  const last = kept.at(-1);
  let start = last ? last.start + last.token.raw.length : 0;
  const lexer = new DepthLimitedLexer({ gfm: true, breaks, extensions, tokenizer });
  stickyRules ??= makeRulesSticky(tokenizer.rules);
  Object.assign(tokenizer.rules, stickyRules);
  lexer.tokens.links = kept.length > 0 ? { ...earlier!.links } : {};
  const blocks = [...kept];
  for (const token of lexer.lex(text.slice(start))) {
    applyExtensions(token);
    if (token.type !== "space") blocks.push({ token, start });
    start += token.raw.length;
  }
  return { text, blocks, links: lexer.tokens.links };
}
