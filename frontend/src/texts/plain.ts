/** Replacements for letters that Unicode normalization doesn't decompose. */
const typed: Record<string, string> = { ß: "ss", æ: "ae", œ: "oe", ø: "o", ł: "l", đ: "d", ı: "i" };

/** Converts a text for searching: lowercase, without accents. */
export const plain = (text: string) =>
  text
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .toLowerCase()
    .replace(/[ßæœøłđı]/g, (letter) => typed[letter]!);

/** Splits search text into words. */
export const wordsOf = (search: string) => plain(search).split(/\s+/).filter(Boolean);

/** Returns a function that tells whether a text contains all words of a search, in any order. */
export function finder(search: string): (text: string) => boolean {
  const words = wordsOf(search);
  return (text) => {
    const all = plain(text);
    return words.every((word) => all.includes(word));
  };
}
