/** What many people type for letters that are none with an accent. */
const typed: Record<string, string> = { ß: "ss", æ: "ae", œ: "oe", ø: "o", ł: "l", đ: "d", ı: "i" };

/** A text as it is compared when somebody searches: without accents and capitals. */
export const plain = (text: string) =>
  text
    .normalize("NFD")
    .replace(/\p{M}/gu, "")
    .toLowerCase()
    .replace(/[ßæœøłđı]/g, (letter) => typed[letter]!);

/** What somebody searches for, word by word. */
export const wordsOf = (search: string) => plain(search).split(/\s+/).filter(Boolean);

/** Tells whether a text has all the words that somebody searches for, in whatever order they type them. */
export function finder(search: string): (text: string) => boolean {
  const words = wordsOf(search);
  return (text) => {
    const all = plain(text);
    return words.every((word) => all.includes(word));
  };
}
