import { common, createLowlight } from "lowlight";
import { type ReactNode, createElement } from "react";
import css from "./highlight.module.css";

const lowlight = createLowlight(common);
const longest = 60_000;

interface Node {
  type: string;
  value?: string;
  properties?: { className?: string[] };
  children?: Node[];
}

function draw(nodes: Node[]): ReactNode[] {
  return nodes.map((node, index) =>
    node.type === "text"
      ? node.value
      : createElement(
          "span",
          { key: index, className: node.properties?.className?.join(" ") },
          ...draw(node.children ?? []),
        ),
  );
}

/** Cache of highlighted code, since scrolling a long chat shows the same code repeatedly. */
const known = new Map<string, ReactNode>();
const most = 200;

const keyOf = (text: string, language: string) => `${language}\n${text}`;

export const isKnown = (text: string, language: string) => known.has(keyOf(text, language));

/**
 * Whether the text has enough punctuation to be code. Without it, the grammars of some languages take half a minute, so
 * a crafted text could block a chat.
 */
const isCode = (text: string) => text.split(/[^\w\s[-]/).every((words) => words.length < 2_000);

/** Returns the text with syntax highlighting, or unchanged if it is very long or its language unknown. */
export function highlight(text: string, language: string): ReactNode {
  if (text.length > longest || !lowlight.registered(language) || !isCode(text)) return text;
  const key = keyOf(text, language);
  let drawn = known.get(key);
  if (!drawn) {
    drawn = createElement(
      "span",
      { className: css.coloured },
      ...draw(lowlight.highlight(language, text).children as Node[]),
    );
    if (known.size >= most) known.delete(known.keys().next().value!);
    known.set(key, drawn);
  }
  return drawn;
}

/** Highlights single lines, such as those of a diff. */
export const colourLine =
  (language: string) =>
  (line: string): ReactNode =>
    line.length > 2000 || !lowlight.registered(language)
      ? line
      : createElement(
          "span",
          { className: css.coloured },
          ...draw(lowlight.highlight(language, line).children as Node[]),
        );
