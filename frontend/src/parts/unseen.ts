import { counted } from "../texts";

/** Signs that nobody sees: they take no room, end lines or turn the direction of others. Emoji are made with two. */
const unseen =
  /(?!(?<=\p{ExtPict})\uFE0F|(?<=[\p{ExtPict}\p{EMod}\uFE0F])\u200D(?=\p{ExtPict}))[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}\p{DI}\u2800]/gu;
/** Whoever leaves so much room wants the rest to be out of sight. */
const emptyLines = /(^|\n)((?:[^\S\n]*\n){3,})/g;
const longGap = /[^\S\n]{80,}/g;

const codeOf = (sign: string) => sign.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0");

/** The text with marks for all that could hide something in it, for a person who has to judge it. */
export function showUnseen(text: string): string {
  return text
    .replace(/\r\n/g, "\n")
    .replace(unseen, (sign) => (sign === "\n" || sign === "\t" ? sign : `⟨U+${codeOf(sign)}⟩`))
    .replace(emptyLines, (_, before: string, lines: string) => {
      const count = lines.split("\n").length - 1;
      const words = counted(
        count,
        ["{0} empty line", "{0} empty lines"],
        ["{0} prázdný řádek", "{0} prázdné řádky", "{0} prázdných řádků"],
      );
      return `${before}⟨${words}⟩\n`;
    })
    .replace(longGap, ({ length }) => {
      const words = counted(length, ["{0} space", "{0} spaces"], ["{0} mezera", "{0} mezery", "{0} mezer"]);
      return ` ⟨${words}⟩ `;
    });
}

/** The same for names and paths, which have one line. */
export const showInLine = (text: string) => showUnseen(text.replace(/[\r\n]+/g, " ⟨↵⟩ "));
