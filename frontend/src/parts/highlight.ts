import { common, createLowlight } from "lowlight";
import { type ReactNode, createElement } from "react";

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

/** The text in coloured pieces; an unknown language or a very long text stays plain. */
export function highlight(text: string, language: string): ReactNode {
  if (text.length > longest || !lowlight.registered(language)) return text;
  return createElement("span", null, ...draw(lowlight.highlight(language, text).children as Node[]));
}
