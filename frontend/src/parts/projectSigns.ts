import icons from "./projectIcons.json";

/**
 * Patterns that match only at the beginning of a word: "Zahrada" contains no "hra", and "Profit" is not about "fit".
 */
const patterns = icons.flatMap(({ id, match }) =>
  match ? [{ id, match: new RegExp(`(?<!\\p{L})(?:${match})`, "iu") }] : [],
);

interface Named {
  name: string;
  icon?: string | null;
}

/** Returns the chosen icon, otherwise one that matches the project's name. */
export const iconOf = ({ name, icon }: Named): string | undefined =>
  icons.some(({ id }) => id === icon) ? icon! : patterns.find(({ match }) => match.test(name))?.id;

/** Returns two letters of the name and a color, for projects without a matching icon. */
export function lettersOf(name: string): { letters: string; color: string } | undefined {
  const words = name.match(/[\p{L}\p{N}]+/gu) ?? [];
  if (words.length === 0) return undefined;
  const telling = words.filter((word) => word.length > 2);
  const letters = (telling.length > 0 ? telling : words).slice(0, 2).map((word) => [...word][0]!.toUpperCase());
  const sum = [...name].reduce((sum, letter) => (sum * 31 + letter.codePointAt(0)!) % 9973, 7);
  return { letters: letters.join(""), color: icons[sum % icons.length]!.color };
}
