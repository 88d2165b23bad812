import { Marked } from "marked";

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
    checkbox: ({ checked }) => (checked ? "☑ " : "☐ "),
  },
});

/** Markdown as letters and documents take it: with its headings, lists and tables. */
export const toHtml = (text: string) =>
  (marked.parse(text) as string).replace(/<table>/g, '<table border="1" cellspacing="0" cellpadding="4">');
