// Draws the project icons: a tile in the icon's colour with a line drawing on it.
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import * as lucide from "lucide-react";

const drawings = {
  wood: "TreePine",
  fit: "Dumbbell",
  house: "House",
  bot: "ChartCandlestick",
  mail: "Mail",
  ads: "Megaphone",
  game: "Gamepad2",
  design: "PenTool",
  chat: "MessagesSquare",
  rocket: "Rocket",
  code: "CodeXml",
  database: "Database",
  cloud: "Cloud",
  shield: "Shield",
  science: "FlaskConical",
  book: "BookOpen",
  music: "Music",
  camera: "Camera",
  leaf: "Leaf",
  cooking: "CookingPot",
  paw: "PawPrint",
  tools: "Wrench",
  building: "Building2",
  finance: "Banknote",
  shop: "Store",
  travel: "Luggage",
  heart: "Heart",
  calendar: "CalendarDays",
  target: "Target",
  idea: "Lightbulb",
  globe: "Globe",
};
const symbol =
  '<g stroke-width="4.5"><path d="M31 35h4a8 8 0 0 1 8 8v20"/><path stroke="#f6ad3f" d="M65 35h-4a8 8 0 0 0-8 8v10M53 63v.01"/></g>';

const icons = JSON.parse(await readFile(new URL("../src/parts/projectIcons.json", import.meta.url), "utf8"));
const folder = new URL("../public/project-icons/", import.meta.url);
await mkdir(folder, { recursive: true });
for (const { id, label, color } of icons) {
  const name = drawings[id];
  const lines = name
    ? `<g transform="translate(24 24) scale(2)" stroke-width="1.7">${renderToStaticMarkup(createElement(lucide[name])).replace(/^<svg[^>]*>|<\/svg>$/g, "")}</g>`
    : symbol;
  const tile = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96" width="96" height="96" role="img" aria-label="${label}" fill="none" stroke="#fff" stroke-linecap="round" stroke-linejoin="round"><rect width="96" height="96" rx="25" fill="${color}" stroke="none"/>${lines}</svg>\n`;
  await writeFile(new URL(`${id}.svg`, folder), tile);
}
