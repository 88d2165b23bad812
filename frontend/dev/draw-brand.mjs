// Renders the brand's PNGs and the page icon from their SVG originals.
import { readFile, writeFile } from "node:fs/promises";
import { chromium } from "playwright-core";

const brand = new URL("../public/brand/", import.meta.url);
const browser = await chromium.launch({ executablePath: "/usr/bin/chromium" });
const page = await browser.newPage();

async function render(name, size) {
  const svg = await readFile(new URL(`${name}.svg`, brand), "utf8");
  await page.setViewportSize({ width: size, height: size });
  await page.setContent(`<style>*{margin:0}svg{display:block;width:${size}px;height:${size}px}</style>${svg}`);
  return page.screenshot({ omitBackground: true });
}

function iconFile(images) {
  const directory = Buffer.alloc(6 + 16 * images.length);
  directory.writeUInt16LE(1, 2);
  directory.writeUInt16LE(images.length, 4);
  let offset = directory.length;
  images.forEach(({ size, png }, index) => {
    const entry = 6 + 16 * index;
    directory.writeUInt8(size, entry);
    directory.writeUInt8(size, entry + 1);
    directory.writeUInt16LE(1, entry + 4);
    directory.writeUInt16LE(32, entry + 6);
    directory.writeUInt32LE(png.length, entry + 8);
    directory.writeUInt32LE(offset, entry + 12);
    offset += png.length;
  });
  return Buffer.concat([directory, ...images.map(({ png }) => png)]);
}

for (const name of ["tavrel-symbol", "tavrel-app"])
  await writeFile(new URL(`${name}.png`, brand), await render(name, 1024));
const sizes = [16, 32, 48, 64];
const images = [];
for (const size of sizes) images.push({ size, png: await render("tavrel-app", size) });
await writeFile(new URL("../favicon.ico", brand), iconFile(images));
await browser.close();
