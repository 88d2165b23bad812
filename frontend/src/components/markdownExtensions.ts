import type { MarkedOptions, Token, Tokens } from "marked";
import { t } from "../texts";
import { formulas } from "./formulas";

// Extensions for what models write beyond plain Markdown.

declare module "marked" {
  namespace Tokens {
    interface ListItem {
      /** The number of the item if it isn't the next one. */
      value?: number;
    }
  }
}

interface Lexer {
  inline: (text: string) => Token[];
}

/** Matches "[^1]" but not "[^0-9]", which is part of a regular expression. */
const footnoteLabel = String.raw`\[\^((?:[a-z]+-?)?\d{1,3})\]`;
const footnote = new RegExp(String.raw`^${footnoteLabel}:[ \t]*(.+(?:\n(?!${footnoteLabel}:).+)*)\n*`, "i");
const anyFootnote = new RegExp(`^${footnoteLabel}:`, "im");
const footnoteMark = new RegExp(`^${footnoteLabel}`, "i");

const superscriptToken = (text: string): Token => ({ type: "superscript", raw: text, text });

function readFootnote(this: unknown, text: string): Tokens.Generic | undefined {
  const [raw, number, words] = footnote.exec(text) ?? [];
  if (!raw) return undefined;
  const tokens = (this as { lexer: Lexer }).lexer.inline(words!.trim());
  return { type: "footnote", raw, number: number!, tokens };
}

function readFootnoteMark(text: string): Tokens.Generic | undefined {
  const [raw, number] = footnoteMark.exec(text) ?? [];
  return raw ? { type: "superscript", raw, text: number! } : undefined;
}

const indexIfFound = (index: number) => (index < 0 ? undefined : index);

export const extensions = {
  ...formulas,
  block: [...formulas.block, readFootnote],
  startBlock: [...formulas.startBlock, (text) => anyFootnote.exec(text.split("\n\n", 1)[0]!)?.index],
  inline: [...formulas.inline, readFootnoteMark],
  startInline: [...formulas.startInline, (text) => indexIfFound(text.indexOf("[^"))],
} satisfies MarkedOptions["extensions"];

const alertLabels: Record<string, () => string> = {
  note: () => t("Please note", "Poznámka"),
  tip: () => t("A tip", "Tip"),
  important: () => t("Important", "Důležité"),
  warning: () => t("Warning", "Varování"),
  caution: () => t("Careful", "Pozor"),
};

/** Replaces the marker of a "> [!NOTE]" block by its word. */
function labelAlert({ tokens }: Tokens.Blockquote) {
  const inner = (tokens[0]?.type === "paragraph" && (tokens[0] as Tokens.Paragraph).tokens) || [];
  const first = inner[0] as Tokens.Text | undefined;
  const [sign, kind] = (first?.type === "text" && /^\[!(\w+)\][ \t]*\n?/.exec(first.text)) || [];
  const word = alertLabels[kind?.toLowerCase() ?? ""]?.();
  if (!sign || !word) return;
  const rest = first!.text.slice(sign.length);
  const label = { type: "strong", raw: word, text: word, tokens: [{ type: "text", raw: word, text: word }] };
  const hasMore = rest || inner.length > 1;
  const ownLine = hasMore && inner[1]?.type !== "br" ? [{ type: "br", raw: "\n" }] : [];
  inner.splice(0, 1, label, ...ownLine, ...(rest ? [{ type: "text", raw: rest, text: rest }] : []));
}

/**
 * Stores the text of a list item as the label of its checkbox. In lists with empty lines, the checkbox is inside a
 * paragraph.
 */
function labelCheckbox({ text, tokens: [first] }: Tokens.ListItem) {
  const box = first?.type === "paragraph" ? (first as Tokens.Paragraph).tokens[0] : first;
  if (box?.type === "checkbox") (box as Tokens.Generic).label = text.replace(/[*_`]/g, "");
}

/**
 * Keeps the written numbers of lines such as "3. May", "5. May". If all numbers are equal, the list is numbered as
 * usual.
 */
function preserveNumbers({ items }: Tokens.List) {
  const written = items.map(({ raw }) => parseInt(raw));
  if (written.every((number) => number === written[0])) return;
  items.forEach((item, index) => {
    if (index > 0 && written[index] !== written[index - 1]! + 1) item.value = written[index];
  });
}

/**
 * Applies these extensions to a parsed token. In table cells, "<br>" becomes a line break, since there is no other way
 * to write one.
 */
export function applyExtensions(token: Token, inCell = false): void {
  if (inCell && token.type === "html" && /^<br\s*\/?>$/i.test(token.raw)) token.type = "br";
  if (token.type === "blockquote") labelAlert(token as Tokens.Blockquote);
  if (token.type === "list" && token.ordered) preserveNumbers(token as Tokens.List);
  if (token.type === "list_item") labelCheckbox(token as Tokens.ListItem);
  if (token.type === "footnote")
    token.tokens!.unshift(superscriptToken(token.number), { type: "text", raw: " ", text: " " });
  if (token.type === "table") {
    const { header, rows } = token as Tokens.Table;
    for (const { tokens } of [header, ...rows].flat()) for (const inner of tokens) applyExtensions(inner, true);
  }
  const within = token.type === "list" ? (token as Tokens.List).items : (token as Tokens.Generic).tokens;
  for (const inner of within ?? []) applyExtensions(inner, inCell);
}
