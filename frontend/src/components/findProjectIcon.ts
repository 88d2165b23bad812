import icons from "./projectIcons.json";

/**
 * Patterns that match only at the beginning of a word: "Zahrada" contains no "hra", and "Profit" is not about "fit".
 */
const patterns = icons.flatMap(({ id, match }) =>
  match ? [{ id, match: new RegExp(`(?<!\\p{L})(?:${match})`, "iu") }] : [],
);

interface NamedProject {
  name: string;
  icon?: string | null;
}

/** Returns the chosen icon, otherwise one that matches the project's name. */
export const findProjectIcon = ({ name, icon }: NamedProject): string | undefined =>
  icons.some(({ id }) => id === icon) ? icon! : patterns.find(({ match }) => match.test(name))?.id;

/** Returns two letters of the name and a color, for projects without a matching icon. */
export function projectLetters(name: string): { letters: string; color: string } | undefined {
  const words = name.match(/[\p{L}\p{N}]+/gu) ?? [];
  if (words.length === 0) return undefined;
  const longWords = words.filter((word) => word.length > 2);
  const letters = (longWords.length > 0 ? longWords : words).slice(0, 2).map((word) => [...word][0]!.toUpperCase());
  const sum = [...name].reduce((sum, letter) => (sum * 31 + letter.codePointAt(0)!) % 9973, 7);
  return { letters: letters.join(""), color: icons[sum % icons.length]!.color };
}
