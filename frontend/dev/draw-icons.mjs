// Draws the project icons from the window's own symbols: white on a tile of one color, with one part in a warm color.
import { mkdir, readFile, writeFile } from "node:fs/promises";

const warm = "#ffc766";

// For each icon the symbol, and which of its lines are warm, or an additional warm line. Closed shapes are filled,
// except for the lines in the third element.
const symbols = {
  wood: ["tree-pine", [1]],
  fit: ["dumbbell", [4]],
  house: ["house", [0]],
  bot: ["chart-candlestick", [3, 4, 5]],
  flow: ["layers", [1]],
  mail: ["mail", [0]],
  "dock-build": ["hammer", [0]],
  "dock-web": ["app-window", [1, 2]],
  dock: ["layout-dashboard", [1]],
  ads: ["megaphone", [1]],
  ship: ["ship", [4]],
  game: ["gamepad-2", [0, 1]],
  design: ["pen-tool", [1]],
  chat: ["messages-square", [1]],
  rocket: ["rocket", [1]],
  code: ["code-xml", [2]],
  terminal: ["square-terminal", [0]],
  database: ["database", [0]],
  cloud: ["cloud-upload", [0, 1]],
  shield: ["shield-check", [1]],
  key: ["key-round", [1]],
  science: ["flask-conical", [1]],
  book: ["book-open", [0]],
  music: ["music", [1, 2]],
  camera: ["camera", [1]],
  film: ["clapperboard", [0, 1, 3]],
  paint: ["palette", [1, 2, 3, 4]],
  pen: ["feather", [1, 2]],
  leaf: ["leaf", [1]],
  mountain: ["mountain-snow", [0]],
  coffee: ["coffee", [0, 1, 3]],
  cooking: ["cooking-pot", [2, 3]],
  paw: ["paw-print", [3]],
  tools: ["wrench", "M5.6 18.4v.01"],
  building: ["building-2", [0, 1, 2]],
  finance: ["banknote", [1]],
  shop: ["store", [1]],
  travel: ["luggage", [1]],
  heart: ["heart", "M7 9.3c0-1.3.9-2.2 2.2-2.3"],
  calendar: ["calendar-days", [4, 5, 6, 7, 8, 9]],
  target: ["target", [2]],
  puzzle: ["puzzle", "M10.5 12.5v.01"],
  idea: ["lightbulb", [0]],
  bread: ["croissant", [4]],
  wine: ["wine", [1]],
  pizza: ["pizza", [0, 1, 3], [2]],
  fruit: ["apple", [0]],
  car: ["car", [1, 3]],
  bike: ["bike", [1]],
  train: ["train-front", [1, 2], [0]],
  plane: ["plane", "M3 16.6l1.3-1.3M7.6 21l1.3-1.3"],
  drone: ["drone", [8]],
  vr: ["rectangle-goggles", "M6.5 10.5h3"],
  chip: ["cpu", [13]],
  "robot-arm": ["robot-arm", [1, 2]],
  "printer-3d": ["printer-3d", [6]],
  microscope: ["microscope", [0]],
  dna: ["dna", [0, 1, 2, 3, 8, 9, 10]],
  brain: ["brain", [0]],
  "first-aid": ["briefcase-medical", [0, 1]],
  scales: ["scale", [1, 3]],
  globe: ["globe", [1]],
  map: ["map", [1, 2]],
  compass: ["compass", [1]],
  sewing: ["spool", [0]],
  fashion: ["shirt", "M9.5 13h5M9.5 16.5h5"],
  diamond: ["gem", [0]],
  watch: ["watch", [0]],
  perfume: ["perfume-bottle", [3, 4, 5]],
  football: ["football", []],
  basketball: ["basketball", [1, 2]],
  tennis: ["tennis-ball", [1, 2]],
  telescope: ["telescope", [3]],
  weather: ["cloud-sun", [0, 1, 2, 3, 4]],
  umbrella: ["umbrella", [0]],
  flame: ["flame", [0]],
  water: ["droplets", [0]],
  wind: ["wind", [1]],
  solar: ["solar-panel", [0, 3, 5, 6]],
  recycle: ["recycle", [1, 2]],
  gift: ["gift", [2]],
  trophy: ["trophy", [4]],
  chess: ["chess-knight", [0]],
  dice: ["dice-5", [1, 2, 3, 4, 5]],
  cards: ["playing-cards-fan", [0]],
  lighthouse: ["lighthouse", [2, 3, 4, 5, 6, 7]],
  castle: ["castle", [2]],
  bridge: ["bridge", [1, 3]],
  podcast: ["podcast", [0, 1, 2, 3, 4]],
  language: ["languages", [4, 5]],
  folder: ["folder", "M7 14h5"],
  handshake: ["handshake", [2]],
};

const path = (d) => ["path", { d }];
const circle = (cx, cy, r) => ["circle", { cx, cy, r }];

// Icons for which the window has no symbol, drawn in the same style.
const own = {
  ovrela: [
    [
      path("M5 9.5C5 6 5 4 4 2c2 1 4 1.5 5.5 1.5h5C16 3.5 18 3 20 2c-1 2-1 4-1 7.5V14a7 7 0 0 1-14 0Z"),
      circle(9, 9.5, 2),
      circle(15, 9.5, 2),
      path("M12 12.5v1.5M9.5 21v1M14.5 21v1"),
    ],
    [1, 2],
  ],
  tavrel: [
    [path("M3.5 5h2A4.5 4.5 0 0 1 10 9.5V20"), path("M20.5 5h-2A4.5 4.5 0 0 0 14 9.5V14M14 19.5v.01")],
    [1],
    [0, 1],
  ],
  tooth: [
    [
      path(
        "M7 3c2 0 3 1 5 1s3-1 5-1c3 0 4 2.5 4 5 0 4-2 5-2.5 9-.3 2.5-.8 4-2 4-1.7 0-1.3-6-4.5-6s-2.8 6-4.5 6c-1.2 0-1.7-1.5-2-4C5 13 3 12 3 8c0-2.5 1-5 4-5Z",
      ),
      path("M6.5 8.5c0-1.2.5-2 1.5-2.2"),
    ],
    [1],
    [1],
  ],
  tea: [
    [
      path("M3 9h13v5a6 6 0 0 1-6 6H9a6 6 0 0 1-6-6Z"),
      path("M16 10.5h1.5a2.5 2.5 0 0 1 0 5h-1.7"),
      path("M8 9V5.5q0-2 2-2h2"),
      path("M12 2h4v3.5h-4Z"),
    ],
    [2, 3],
    [1, 2],
  ],
  honey: [
    [
      path("M6 7h12v10.5a3 3 0 0 1-3 3H9a3 3 0 0 1-3-3Z"),
      path("M5 3h14v4H5Z"),
      path("M12 10l3 1.75v3.5L12 17l-3-1.75v-3.5Z"),
    ],
    [2],
  ],
  planet: [
    [
      circle(12, 12, 5.5),
      path("M17 8.2c2.8-.6 4.6-.4 4.9.6.5 1.8-3.7 4.6-9.2 6.2S2.6 16.9 2.1 15.1c-.3-1 1-2.4 3.4-3.8"),
    ],
    [1],
    [1],
  ],
  sushi: [
    [
      path("M4 14.5c0 3 3 4.5 8 4.5s8-1.5 8-4.5"),
      path("M2.5 13.5C3 9 7 6 12 6s9 3 9.5 7.5c-4-2-15-2-19 0Z"),
      path("M8.5 7.5l1.5 3.5M13.5 6.5l1.5 4"),
    ],
    [1, 2],
    [2],
  ],
  yoga: [
    [
      path("M12 20c-3-2-4.2-5-4.2-8S9.8 6.5 12 4c2.2 2.5 4.2 5 4.2 8S15 18 12 20Z"),
      path("M7.9 10.5C6 9.6 4 9.5 2.5 10c0 5.5 4 10 9.5 10 5.5 0 9.5-4.5 9.5-10-1.5-.5-3.5-.4-5.4.5"),
    ],
    [0],
    [1],
  ],
};

const folderOfSymbols = new URL("../node_modules/lucide-react/dist/esm/icons/", import.meta.url);

async function linesOf(symbol) {
  const file = new URL(`${symbol}.mjs`, folderOfSymbols);
  const alias = (await readFile(file, "utf8")).match(/^export \{.*\} from '\.\/(.*)\.mjs'/m);
  return alias ? linesOf(alias[1]) : (await import(file)).__iconData.node;
}

async function drawing(symbol, warmOnes, open) {
  const lines = await linesOf(symbol);
  return typeof warmOnes === "string" ? [[...lines, path(warmOnes)], [lines.length]] : [lines, warmOnes, open];
}

const isClosed = ([tag, { d = "" }]) => tag !== "path" || /z/i.test(d) || d.length > 40;
const draw = ([tag, { key, ...rest }]) =>
  `<${tag} ${Object.entries(rest)
    .map(([name, value]) => `${name}="${value}"`)
    .join(" ")}/>`;

function tile(label, color, [lines, warmOnes, open = []]) {
  const layer = (isWarm) => lines.filter((_, at) => warmOnes.includes(at) === isWarm);
  const filled = (line) => isClosed(line) && !open.includes(lines.indexOf(line));
  const drawn = [false, true]
    .filter((isWarm) => layer(isWarm).length > 0)
    .map((isWarm) => {
      const ink = isWarm ? warm : "#fff";
      const surfaces = layer(isWarm).filter(filled).map(draw).join("");
      return `${surfaces && `<g fill="${ink}" fill-opacity=".28">${surfaces}</g>`}<g fill="none" stroke="${ink}">${layer(isWarm).map(draw).join("")}</g>`;
    });
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 96 96" width="96" height="96" role="img" aria-label="${label}"><rect width="96" height="96" rx="25" fill="${color}"/><path d="M0 70C0 36 30 14 68 20c12 2 22 7 28 13v-8A25 25 0 0 0 71 0H25A25 25 0 0 0 0 25Z" fill="#fff" opacity=".1"/><g transform="translate(20.4 20.4) scale(2.3)" stroke-linecap="round" stroke-linejoin="round" stroke-width="1.7">${drawn.join("")}</g></svg>\n`;
}

const icons = JSON.parse(await readFile(new URL("../src/components/projectIcons.json", import.meta.url), "utf8"));
const folder = new URL("../public/project-icons/", import.meta.url);
await mkdir(folder, { recursive: true });
for (const { id, label, color } of icons) {
  await writeFile(new URL(`${id}.svg`, folder), tile(label, color, own[id] ?? (await drawing(...symbols[id]))));
}
