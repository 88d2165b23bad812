import { common, createLowlight } from "lowlight";
import { type ReactNode, createElement } from "react";
import css from "./highlight.module.css";

const lowlight = createLowlight(common);
const maxLength = 60_000;

interface Node {
  type: string;
  value?: string;
  properties?: { className?: string[] };
  children?: Node[];
}

function renderNodes(nodes: Node[]): ReactNode[] {
  return nodes.map((node, index) =>
    node.type === "text"
      ? node.value
      : createElement(
          "span",
          { key: index, className: node.properties?.className?.join(" ") },
          ...renderNodes(node.children ?? []),
        ),
  );
}

/** Cache of highlighted code, since scrolling a long chat shows the same code repeatedly. */
const cache = new Map<string, ReactNode>();
const maxCached = 200;

const keyOf = (text: string, language: string) => `${language}\n${text}`;

export const isCached = (text: string, language: string) => cache.has(keyOf(text, language));

/**
 * Whether the text has enough punctuation to be code. Without it, the grammars of some languages take half a minute, so
 * a crafted text could block a chat.
 */
const isCode = (text: string) => text.split(/[^\w\s[-]/).every((words) => words.length < 2_000);

/** Returns the text with syntax highlighting, or unchanged if it is very long or its language unknown. */
export function highlight(text: string, language: string): ReactNode {
  if (text.length > maxLength || !lowlight.registered(language) || !isCode(text)) return text;
  const key = keyOf(text, language);
  let highlighted = cache.get(key);
  if (!highlighted) {
    highlighted = createElement(
      "span",
      { className: css.colored },
      ...renderNodes(lowlight.highlight(language, text).children as Node[]),
    );
    if (cache.size >= maxCached) cache.delete(cache.keys().next().value!);
    cache.set(key, highlighted);
  }
  return highlighted;
}

/** Highlights single lines, such as those of a diff. */
export const highlightLine =
  (language: string) =>
  (line: string): ReactNode =>
    line.length > 2000 || !lowlight.registered(language)
      ? line
      : createElement(
          "span",
          { className: css.colored },
          ...renderNodes(lowlight.highlight(language, line).children as Node[]),
        );
