/** Replacements for letters that Unicode normalization doesn't decompose. */
const replacements: Record<string, string> = { ß: "ss", æ: "ae", œ: "oe", ø: "o", ł: "l", đ: "d", ı: "i" };

/** Converts a text for searching: lowercase, without accents. */
export const normalizeText = (text: string) =>
  text
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .toLowerCase()
    .replace(/[ßæœøłđı]/g, (letter) => replacements[letter]!);

/** Splits search text into words. */
export const splitWords = (search: string) => normalizeText(search).split(/\s+/).filter(Boolean);

/** Returns a function that tells whether a text contains all words of a search, in any order. */
export function createMatcher(search: string): (text: string) => boolean {
  const words = splitWords(search);
  return (text) => {
    const all = normalizeText(text);
    return words.every((word) => all.includes(word));
  };
}
