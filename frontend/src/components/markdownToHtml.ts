import { Marked } from "marked";
import { readBlocks } from "./blocks";

const signs: Record<string, string> = { "&": "&amp;", "<": "&lt;", ">": "&gt;", '"': "&quot;" };
const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (sign) => signs[sign]!);

const marked = new Marked({
  renderer: {
    html: ({ text }) => escapeHtml(text),
    link({ href, tokens }) {
      const text = this.parser.parseInline(tokens);
      return /^(https?|mailto):/i.test(href) ? `<a href="${escapeHtml(href)}">${text}</a>` : text;
    },
    image: ({ text, href }) => escapeHtml(text || href),
    listitem({ tokens, value }) {
      return `<li${value === undefined ? "" : ` value="${value}"`}>${this.parser.parse(tokens)}</li>`;
    },
    checkbox: ({ checked }) => (checked ? "☑ " : "☐ "),
  },
  extensions: [
    { name: "formula", renderer: ({ raw }) => escapeHtml(raw) },
    { name: "superscript", renderer: ({ text }) => `<sup>${escapeHtml(text)}</sup>` },
    {
      name: "footnote",
      renderer({ tokens = [] }) {
        return `<p>${this.parser.parseInline(tokens)}</p>`;
      },
    },
  ],
});

/** Converts Markdown to HTML for letters and documents. */
export const markdownToHtml = (text: string) =>
  marked
    .parser(readBlocks(text).blocks.map(({ token }) => token))
    .replace(/<table>/g, '<table border="1" cellspacing="0" cellpadding="4">');
