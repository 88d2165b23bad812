// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { pastedCells } from "./attachments";

const read = (html: string) => pastedCells({ getData: () => html } as unknown as DataTransfer);

test("cells of a spreadsheet are text, although they come with a picture", () => {
  const cell = (text: string) => `\n\t\t<td align="left"><font face="Calibri">${text}</font></td>`;
  const rows = [
    ["Service", "Price"],
    ["Kick-off<br>Prague", "650"],
  ].map((row) => `<tr>${row.map(cell).join("")}\n\t</tr>`);
  expect(read(`<body><table>${rows.join("")}</table></body>`)).toBe("Service\tPrice\nKick-off Prague\t650");
  expect(read('<table><tr><td><img src="a.png"></td></tr></table>')).toBe("");
  expect(read("")).toBe("");
});
