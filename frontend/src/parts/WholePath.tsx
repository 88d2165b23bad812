import { type ReactNode, useEffect, useState } from "react";
import { call } from "../bridge/call";
import { openFile } from "./madeFiles";

declare module "../bridge/commands" {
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

export function FileLink({ path, children }: { path: string; children: ReactNode }) {
  return (
    <a
      href={path}
      title={path}
      onClick={(event) => {
        event.preventDefault();
        openFile(path);
      }}
    >
      {children}
    </a>
  );
}

/** What a text says of a whole path leads there, if there is a file or folder. */
export function WholePath({ path, children }: { path: string; children: ReactNode }) {
  const [found, setFound] = useState<string>();
  useEffect(() => {
    if (!/^\/[^/]/.test(path)) return;
    let isShown = true;
    isThere(path).then(
      (is) => isShown && setFound(is ? path : undefined),
      () => undefined, // then it stays a text
    );
    return () => void (isShown = false);
  }, [path]);
  return found === path ? <FileLink path={path}>{children}</FileLink> : children;
}

const wholePath = /(?<![^\s("'„“«])(\/[^\s/]+\/[^\s"'<>|]*[^\s"'<>|.,;:!?)\]”“»…])/;

/** A text taken apart: each second piece looks like a whole path. */
export const piecesOf = (text: string): string[] => text.split(wholePath);
