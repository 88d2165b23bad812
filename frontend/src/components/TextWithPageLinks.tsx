import type { ReactNode } from "react";

let findPageLinks = (): Map<string, string> => new Map();

/** Sets the function that returns the URLs of the app's pages by their names in texts, such as "Settings › Folders". */
export const setPageLinks = (find: typeof findPageLinks) => {
  findPageLinks = find;
};

const special = /[.*+?^${}()|[\]\\]/g;

/** Text in which names of the app's pages are links. */
export function TextWithPageLinks({ text }: { text: string }): ReactNode {
  if (!text.includes(" › ")) return text;
  const pageLinks = findPageLinks();
  const names = [...pageLinks.keys()].sort((left, right) => right.length - left.length);
  const pieces = text.split(new RegExp(`(${names.map((name) => name.replace(special, "\\$&")).join("|")})`));
  return pieces.map((piece, index) =>
    index % 2 ? (
      <a key={index} href={pageLinks.get(piece)}>
        {piece}
      </a>
    ) : (
      piece
    ),
  );
}
