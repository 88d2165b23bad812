import { call } from "./call";

declare module "./commands" {
  interface Results {
    file_cards: { path: string; bytes: number }[];
  }
}

const batchSize = 40;
let next: { paths: Set<string>; found: Promise<Set<string>> } | undefined;

/**
 * Whether a file or folder exists. Combines requests made within 200 ms, since a text can contain many paths, which
 * grow while it streams.
 */
export function pathExists(path: string): Promise<boolean> {
  if (!next || next.paths.size === batchSize) {
    const paths = new Set<string>();
    const check = async () => {
      if (next?.paths === paths) next = undefined;
      const cards = await call("file_cards", { paths: [...paths], folders: true });
      return new Set(cards.map((card) => card.path));
    };
    next = { paths, found: new Promise((resolve) => setTimeout(resolve, 200)).then(check) };
  }
  next.paths.add(path);
  return next.found.then((found) => found.has(path));
}
