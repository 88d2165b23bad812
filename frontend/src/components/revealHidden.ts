import type { Token, Tokens } from "marked";
import { decodeEntities } from "./decoding";
import { markInvisible } from "./invisibleCharacters";

/** Returns the text to draw. Ampersands are escaped, because entities are decoded once more when drawing. */
const toVisibleText = (text: string) => markInvisible(decodeEntities(text)).replaceAll("&", "&amp;");

const textToken = (text: string): Token => ({ type: "text", raw: text, text: toVisibleText(text) });

const signsOfTables = /[\s|\\:-]/g;

/** Whether a row has more cells than its table, which would not be shown. */
const hidesCells = ({ raw, header, rows }: Tokens.Table) =>
  raw.replace(signsOfTables, "") !==
  [header, ...rows]
    .flat()
    .map(({ text }) => text)
    .join("")
    .replace(signsOfTables, "");

function showAsCode(token: Tokens.Generic) {
  Object.assign(token, { type: "code", lang: "", text: token.raw.trimEnd(), whole: true });
}

/** Returns the title of a link or picture, and its URL unless that is already the text. */
function hiddenLinkText({ href, title, text }: Tokens.Generic): string {
  const isSaid = href.replace(/^(https?:\/\/|mailto:)/i, "") === text.replace(/^https?:\/\//i, "");
  const words = [!isSaid && href, title].filter(Boolean).join(" ");
  return words && ` ⟨${words}⟩`;
}

/** Changes a token so that nothing is hidden by formatting, for a text that the user has to approve. */
export function revealHidden(token: Tokens.Generic): void {
  const { type, tokens, text } = token;
  if (type === "table") {
    if (hidesCells(token as Tokens.Table)) return showAsCode(token);
    const cells: Tokens.TableCell[] = [token.header, ...token.rows].flat();
    return cells.forEach((cell) => cell.tokens.forEach(revealHidden));
  }
  if (type === "code") {
    token.whole = true;
    if (!/^\w{0,12}$/.test(token.lang ?? "")) showAsCode(token);
  }
  if (type === "formula") Object.assign(token, { type: "paragraph", tokens: [textToken(token.raw)] });
  if (type === "image") token.text = text + hiddenLinkText(token);
  if (type === "link") tokens!.push(textToken(hiddenLinkText(token)));
  if (!tokens && (type === "text" || (type === "html" && !token.block))) token.text = toVisibleText(text);
  (type === "list" ? (token as Tokens.List).items : tokens)?.forEach(revealHidden);
}
