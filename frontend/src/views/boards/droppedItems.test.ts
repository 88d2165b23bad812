// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { readDataTransfer } from "./droppedItems";

const table: [what: string, data: Record<string, string>, read: object][] = [
  [
    "a picture",
    {
      "text/html": '<img src="https://lakes.example/a.jpg" alt="A  lake">',
      "text/plain": "https://lakes.example/a.jpg",
    },
    { kind: "picture address", url: "https://lakes.example/a.jpg", label: "A lake" },
  ],
  [
    "a picture that stands in the page itself",
    { "text/html": '<meta charset="utf-8"><img src="data:image/png;base64,AAAA">' },
    { kind: "picture address", url: "data:image/png;base64,AAAA" },
  ],
  [
    "a picture that is a link",
    {
      "text/html": '<a href="https://lakes.example/"><img src="https://lakes.example/a.jpg"></a>',
      "text/uri-list": "https://lakes.example/",
    },
    { kind: "picture address", url: "https://lakes.example/a.jpg" },
  ],
  [
    "a link",
    {
      "text/html": '<a href="https://joinery.example/oak">An oak table</a>',
      "text/uri-list": "https://joinery.example/oak",
      "text/plain": "https://joinery.example/oak",
    },
    { kind: "address", url: "https://joinery.example/oak", label: "An oak table" },
  ],
  [
    "an address",
    { "text/plain": " https://joinery.example/oak\n" },
    { kind: "address", url: "https://joinery.example/oak" },
  ],
  [
    "marked text",
    { "text/html": "<span>Two words</span>", "text/plain": "Two words" },
    { kind: "text", text: "Two words" },
  ],
  [
    "marked text with a picture in it",
    { "text/html": 'Look: <img src="https://lakes.example/a.jpg">', "text/plain": "Look:" },
    { kind: "text", text: "Look:" },
  ],
];

test.each(table)("%s from another program is added as the kind of card that the user expects", (_, data, read) => {
  const getData = (type: string) => data[type] ?? "";
  expect(readDataTransfer({ files: [], getData } as unknown as DataTransfer)).toEqual([read]);
});

test("a text that is too long for one note is split into several", () => {
  const label = Array.from({ length: 900 }, (_, index) => `word${index}`).join(" ");
  const notes = readDataTransfer({
    files: [],
    getData: (type: string) => (type === "text/plain" ? label : ""),
  } as never);
  const texts = notes.map((note) => (note.kind === "text" ? note.text : ""));
  expect(texts.every(({ length }) => length <= 2000)).toBe(true);
  expect(texts.join(" ")).toBe(label);
});
