import { Marked } from "marked";
import { readBlocks } from "./blocks";

const signs: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };
const plain = (text: string) => text.replace(/[&<>"]/g, (sign) => signs[sign]!);

const marked = new Marked({
  renderer: {
    html: ({ text }) => plain(text),
    link({ href, tokens }) {
      const text = this.parser.parseInline(tokens);
      return /^(https?|mailto):/i.test(href) ? `<a href="${plain(href)}">${text}</a>` : text;
    },
    image: ({ text, href }) => plain(text || href),
    listitem({ tokens, value }) {
      return `<li${value === undefined ? "" : ` value="${value}"`}>${this.parser.parse(tokens)}</li>`;
    },
    checkbox: ({ checked }) => (checked ? "☑ " : "☐ "),
  },
  extensions: [
    { name: "formula", renderer: ({ raw }) => plain(raw) },
    { name: "raised", renderer: ({ text }) => `<sup>${plain(text)}</sup>` },
    {
      name: "footnote",
      renderer({ tokens = [] }) {
        return `<p>${this.parser.parseInline(tokens)}</p>`;
      },
    },
  ],
});

/** Converts Markdown to HTML for letters and documents. */
export const toHtml = (text: string) =>
  marked
    .parser(readBlocks(text).blocks.map(({ token }) => token))
    .replace(/<table>/g, '<table border="1" cellspacing="0" cellpadding="4">');
