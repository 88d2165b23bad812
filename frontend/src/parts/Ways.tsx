import type { ReactNode } from "react";

let places = (): Map<string, string> => new Map();

/** Tells what the places of the window are called in a text, "Settings › Folders", and their addresses. */
export const knowPlaces = (find: typeof places) => {
  places = find;
};

const special = /[.*+?^${}()|[\]\\]/g;

/** A text in which the places that it names are ways there. */
export function Ways({ text }: { text: string }): ReactNode {
  if (!text.includes(" › ")) return text;
  const known = places();
  const names = [...known.keys()].sort((left, right) => right.length - left.length);
  const pieces = text.split(new RegExp(`(${names.map((name) => name.replace(special, "\\$&")).join("|")})`));
  return pieces.map((piece, index) =>
    index % 2 ? (
      <a key={index} href={known.get(piece)}>
        {piece}
      </a>
    ) : (
      piece
    ),
  );
}
