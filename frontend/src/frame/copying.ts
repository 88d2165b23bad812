/** Returns the text nodes below the root, or only those in the range. */
function textsIn(root: Node, range?: Range): Text[] {
  const texts = [];
  const nodes = document.createNodeIterator(root, NodeFilter.SHOW_TEXT);
  for (let node = nodes.nextNode(); node; node = nodes.nextNode())
    if (!range || range.intersectsNode(node)) texts.push(node as Text);
  return texts;
}

/** Returns a copy of the selected content without its controls. */
function copyOf(range: Range): HTMLElement {
  const root = range.commonAncestorContainer;
  let copy: Node = range.cloneContents();
  // Some line breaks are visible only through the page's styles, which the copy doesn't have.
  const visibleTexts = textsIn(root, range);
  textsIn(copy).forEach((text, index) => {
    const parent = visibleTexts[index]?.parentElement;
    if (!parent || parent.closest("pre") || !getComputedStyle(parent).whiteSpace.startsWith("pre")) return;
    text.replaceWith(
      ...text.data.split("\n").flatMap((line, at) => (at ? [document.createElement("br"), line] : [line])),
    );
  });
  // Rows, list items and lines of code also need the elements around them.
  const wrapperElements = "a, code, del, em, ol, pre, span, strong, table, tbody, thead, tr, ul";
  for (
    let at = root instanceof Element ? root : root.parentElement;
    at?.matches(wrapperElements);
    at = at.parentElement
  ) {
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
  const text = content.innerText;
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
    event.clipboardData!.setData("text/plain", text.includes("\n") ? textOf(content) : text);
    event.preventDefault();
  };
  window.addEventListener("copy", copy);
  return () => window.removeEventListener("copy", copy);
}
