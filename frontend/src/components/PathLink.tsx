import { type ReactNode, createContext, useContext, useEffect, useState } from "react";
import { pathExists } from "../bridge/pathExists";
import { openFile } from "./outputFiles";

/**
 * Whether the content is already inside a link. Agents often use a path as the text of a link to the same file, and a
 * click should open it once.
 */
export const InsideLinkContext = createContext(false);

export function FileLink({ path, children }: { path: string; children: ReactNode }) {
  if (useContext(InsideLinkContext)) return children;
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

/** An absolute path that links to the file or folder if that exists. */
export function PathLink({ path, children }: { path: string; children: ReactNode }) {
  const [found, setFound] = useState<string>();
  useEffect(() => {
    if (!/^\/[^/]/.test(path)) return;
    let isShown = true;
    pathExists(path).then(
      (exists) => isShown && setFound(exists ? path : undefined),
      () => undefined, // it stays plain text
    );
    return () => void (isShown = false);
  }, [path]);
  return found === path ? <FileLink path={path}>{children}</FileLink> : children;
}

const absolutePath = /(?<![^\s("'„“«])(\/[^\s/]+\/[^\s"'<>|]*[^\s"'<>|.,;:!?)\]”“»…])/;

/** Splits a text at absolute paths. Every second piece looks like one. */
export const splitAtPaths = (text: string): string[] => text.split(absolutePath);
