import { call } from "./call";

declare module "./commands" {
  interface Results {
    file_cards: { path: string; bytes: number }[];
  }
}

const mostAtOnce = 40;
let next: { paths: Set<string>; found: Promise<Set<string>> } | undefined;

/** A text may name many paths, and they grow while it is written: all of a moment are looked for together. */
export function isThere(path: string): Promise<boolean> {
  if (!next || next.paths.size === mostAtOnce) {
    const paths = new Set<string>();
    const look = async () => {
      if (next?.paths === paths) next = undefined;
      const cards = await call("file_cards", { paths: [...paths], folders: true });
      return new Set(cards.map((card) => card.path));
    };
    next = { paths, found: new Promise((resolve) => setTimeout(resolve, 200)).then(look) };
  }
  next.paths.add(path);
  return next.found.then((found) => found.has(path));
}
