/**
 * Returns the elements and texts below the root, or only those in the range. Skips code, which has thousands of them,
 * and formulas.
 */
function nodesIn(root: Node, range?: Range): (Element | Text)[] {
  const found: (Element | Text)[] = [];
  const nodes = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
    node instanceof Element && node.matches("pre, math") ? NodeFilter.FILTER_REJECT : NodeFilter.FILTER_ACCEPT,
  );
  for (let node = nodes.nextNode(); node; node = nodes.nextNode())
    if (!range || range.intersectsNode(node)) found.push(node as Element | Text);
  return found;
}

const inlineElements = "a, b, button, code, em, i, label, small, span, strong, time";

/** Returns a copy of the selected content without its controls. */
function copyOf(range: Range): HTMLElement {
  const container = range.commonAncestorContainer;
  const root = container instanceof Element ? container : container.parentElement!;
  let copy: Node = range.cloneContents();
  // The copy lacks the page's styles. Some elements are hidden and some line breaks are visible only through them.
  const originals = root.closest("pre") ? [] : nodesIn(root, range);
  const copies = nodesIn(copy);
  originals.forEach((original, index) => {
    const node = copies[index]!;
    const { display, whiteSpace } = getComputedStyle(original instanceof Element ? original : original.parentElement!);
    if (node instanceof Text) {
      if (!whiteSpace.startsWith("pre")) return;
      node.replaceWith(
        ...node.data.split("\n").flatMap((line, at) => (at ? [document.createElement("br"), line] : [line])),
      );
    } else if (display === "none") node.remove();
    else if (node.matches(inlineElements) && /^(block|flex|grid)$/.test(display)) {
      const line = document.createElement("div");
      node.replaceWith(line);
      line.append(node);
    }
  });
  // Rows, list items and lines of code also need the elements around them.
  const wrapperElements = "a, code, del, em, ol, pre, span, strong, table, tbody, thead, tr, ul";
  for (let at: Element | null = root; at?.matches(wrapperElements); at = at.parentElement) {
    const wrapper = at.cloneNode();
    wrapper.appendChild(copy);
    copy = wrapper;
  }
  const copiedContent = document.createElement("div");
  copiedContent.append(copy);
  for (const hidden of copiedContent.querySelectorAll("figcaption, svg, .only-spoken")) hidden.remove();
  for (const message of copiedContent.querySelectorAll("[role=listitem]")) message.removeAttribute("style"); // its position
  for (const button of copiedContent.querySelectorAll("button")) button.replaceWith(...button.childNodes);
  for (const formula of copiedContent.querySelectorAll("math"))
    formula.replaceWith((formula.querySelector("annotation") ?? formula).textContent);
  return copiedContent;
}

/** Returns the text as the browser's own styles show it, with space between paragraphs. */
function textOf(content: HTMLElement): string {
  const container = document.body.appendChild(document.createElement("div"));
  container.attachShadow({ mode: "open" }).append(content);
  // A triple click also selects the start of the next paragraph, which would add an empty line.
  const text = content.innerText.replace(/\n\n$/, "\n");
  container.remove();
  return text;
}

/**
 * Copies selected text without the look of the page. WebKit would include the colors, so that text from a dark page is
 * invisible on white paper, and leave out the space between paragraphs. Returns a function that stops this.
 */
export function handleCopy(): () => void {
  const copy = (event: ClipboardEvent) => {
    const selection = getSelection();
    // In a text field, WebKit reports a collapsed selection.
    if (event.defaultPrevented || !selection || selection.isCollapsed) return;
    const text = selection.toString();
    const content = copyOf(selection.getRangeAt(0));
    event.clipboardData!.setData("text/html", content.innerHTML);
    // Nothing is left of a selection that contains only the title of a code block.
    event.clipboardData!.setData("text/plain", (text.includes("\n") && textOf(content)) || text);
    event.preventDefault();
  };
  window.addEventListener("copy", copy);
  return () => window.removeEventListener("copy", copy);
}
