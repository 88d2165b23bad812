// Renders the faces that are also needed as bitmaps: in Chromium, from the window's SVG drawings.
import { execFile } from "node:child_process";
import { mkdir, writeFile } from "node:fs/promises";
import { promisify } from "node:util";
import { chromium } from "playwright-core";
import { createServer } from "vite";

const folder = new URL("../src/components/faces/pictures/", import.meta.url);
await mkdir(folder, { recursive: true });
const server = await createServer({ server: { middlewareMode: true }, appType: "custom", logLevel: "error" });
const { pictures } = await server.ssrLoadModule("/src/components/faces/catalogue.ts");
const { faceFile } = await server.ssrLoadModule("/src/components/faces/index.ts");
const { stdout } = await promisify(execFile)("which", ["chromium"]);
const browser = await chromium.launch({ executablePath: stdout.trim(), args: ["--no-sandbox"] });
const page = await browser.newPage();

for (const name of Object.keys(pictures)) {
  const isNumbered = name.startsWith("agent-avatar-");
  const [file, type, size, quality] = isNumbered
    ? [`${name}.webp`, "image/webp", 512, 0.7]
    : [`agent-${name}.jpg`, "image/jpeg", 816, 0.72];
  const data = await page.evaluate(
    async ({ svg, type, size, quality }) => {
      const picture = new Image(size, size);
      picture.src = `data:image/svg+xml,${encodeURIComponent(svg.replace("<svg ", `<svg width="${size}" height="${size}" `))}`;
      await picture.decode();
      const canvas = new OffscreenCanvas(size, size);
      canvas.getContext("2d").drawImage(picture, 0, 0, size, size);
      const bytes = new Uint8Array(await (await canvas.convertToBlob({ type, quality })).arrayBuffer());
      return [...bytes];
    },
    { svg: faceFile(name, false), type, size, quality },
  );
  await writeFile(new URL(file, folder), Uint8Array.from(data));
}
await browser.close();
await server.close();
