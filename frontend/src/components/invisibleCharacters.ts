import { counted } from "../texts";

/**
 * Invisible characters: those without width, line separators and changes of direction. Excludes the two that emoji use.
 */
const invisibleCharacters =
  /(?!(?<=\p{ExtPict})\uFE0F|(?<=[\p{ExtPict}\p{EMod}\uFE0F])\u200D(?=\p{ExtPict}))[\p{Cc}\p{Cf}\p{Cs}\p{Zl}\p{Zp}\p{DI}\u2800]/gu;
/** Gaps so large that they may hide the text behind them. */
const emptyLines = /(^|\n)((?:[^\S\n]*\n){3,})/g;
const longGap = /[^\S\n]{80,}/g;

const codePointOf = (sign: string) => sign.codePointAt(0)!.toString(16).toUpperCase().padStart(4, "0");

/** Marks everything that could hide something in a text that the user has to approve. */
export function markInvisible(text: string): string {
  return text
    .replace(/\r\n/g, "\n")
    .replace(invisibleCharacters, (sign) => (sign === "\n" || sign === "\t" ? sign : `⟨U+${codePointOf(sign)}⟩`))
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

/** Like markInvisible(), for names and paths: also marks line breaks. */
export const markInvisibleInLine = (text: string) => markInvisible(text.replace(/[\r\n]+/g, " ⟨↵⟩ "));
