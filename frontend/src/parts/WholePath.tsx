import { type ReactNode, createContext, useContext, useEffect, useState } from "react";
import { isThere } from "../bridge/isThere";
import { openFile } from "./madeFiles";

/** Agents like to name a file by its path in a link to it, and a press is to open it once. */
export const InsideLink = createContext(false);

export function FileLink({ path, children }: { path: string; children: ReactNode }) {
  if (useContext(InsideLink)) return children;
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
