import type { Token, Tokens } from "marked";
import { decode } from "./entities";
import { showUnseen } from "./unseen";

/** Returns the text to draw. Ampersands are escaped, because entities are decoded once more when drawing. */
const asShown = (text: string) => showUnseen(decode(text)).replaceAll("&", "&amp;");

const plain = (text: string): Token => ({ type: "text", raw: text, text: asShown(text) });

const signsOfTables = /[\s|\\:-]/g;

/** Whether a row has more cells than its table, which would not be shown. */
const hidesCells = ({ raw, header, rows }: Tokens.Table) =>
  raw.replace(signsOfTables, "") !==
  [header, ...rows]
    .flat()
    .map(({ text }) => text)
    .join("")
    .replace(signsOfTables, "");

function asWritten(token: Tokens.Generic) {
  Object.assign(token, { type: "code", lang: "", text: token.raw.trimEnd(), whole: true });
}

/** Returns the title of a link or picture, and its URL unless that is already the text. */
function behind({ href, title, text }: Tokens.Generic): string {
  const isSaid = href.replace(/^(https?:\/\/|mailto:)/i, "") === text.replace(/^https?:\/\//i, "");
  const words = [!isSaid && href, title].filter(Boolean).join(" ");
  return words && ` ⟨${words}⟩`;
}

/** Changes a token so that nothing is hidden by formatting, for a text that the user has to approve. */
export function reveal(token: Tokens.Generic): void {
  const { type, tokens, text } = token;
  if (type === "table") {
    if (hidesCells(token as Tokens.Table)) return asWritten(token);
    const cells: Tokens.TableCell[] = [token.header, ...token.rows].flat();
    return cells.forEach((cell) => cell.tokens.forEach(reveal));
  }
  if (type === "code") {
    token.whole = true;
    if (!/^\w{0,12}$/.test(token.lang ?? "")) asWritten(token);
  }
  if (type === "formula") Object.assign(token, { type: "paragraph", tokens: [plain(token.raw)] });
  if (type === "image") token.text = text + behind(token);
  if (type === "link") tokens!.push(plain(behind(token)));
  if (!tokens && (type === "text" || (type === "html" && !token.block))) token.text = asShown(text);
  (type === "list" ? (token as Tokens.List).items : tokens)?.forEach(reveal);
}
