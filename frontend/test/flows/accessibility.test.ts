import { readFileSync } from "node:fs";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import axe from "axe-core";
import { expect, inject, test } from "vitest";
import { sample } from "../../dev/sample";
import { open, page } from "./pages";

test("every page meets the accessibility rules, in light and dark", async () => {
  await open(sample(5));
  const ways = (within: string) =>
    page.locator(`${within} a`).evaluateAll((links) => links.map((link) => link.getAttribute("href")!));
  const show = async (place: string) => {
    await page.evaluate((hash) => (location.hash = hash), place);
    await page
      .locator(`nav a[href="${place.split("/", 2).join("/")}"][aria-current=page]`)
      .first()
      .waitFor();
    await page.locator("main").getByRole("heading").first().waitFor();
  };
  await page.locator("nav a").first().waitFor();
  const places = new Set([
    "#/chat/chat-0",
    "#/projects/shop",
    "#/projects/shop/files",
    "#/projects/all",
    "#/projects/boards/vision-board:garden",
    "#/promotion/library/video/media-baking/media-dough",
    "#/promotion/channels/meta",
  ]);
  for (const place of await ways("nav")) {
    await show(place);
    for (const part of [place, ...(await ways("main nav"))]) places.add(part);
  }
  expect(places).toContain("#/settings/folders");
  // Without animations, since text that is still fading in has too little contrast.
  await page.emulateMedia({ reducedMotion: "reduce" });
  const settle = () =>
    page.evaluate(() =>
      Promise.allSettled(
        document
          .getAnimations()
          .filter(({ effect }) => effect!.getComputedTiming().endTime !== Infinity)
          .map(({ finished }) => finished),
      ),
    );
  const found: string[] = [];
  for (const theme of ["light", "dark"]) {
    await page.evaluate((name) => localStorage.setItem("quarn:theme", name), theme);
    await page.reload();
    await page.evaluate(axe.source);
    for (const place of places) {
      await show(place);
      await settle();
      const { violations } = await page.evaluate(() => (window as unknown as { axe: typeof axe }).axe.run());
      for (const { id, nodes } of violations) found.push(`${theme} ${place}: ${id} ${nodes[0]?.html}`);
    }
  }
  expect(found).toEqual([]);
}, 300_000);

test("the first page needs less than 250 KB of script", () => {
  const document = readFileSync(join(inject("pages"), "index.html"), "utf8");
  const scripts = [...document.matchAll(/(?:src|href)="(\/assets\/[^"]+\.js)"/g)].map(
    ([, path]) => gzipSync(readFileSync(join(inject("pages"), path!))).length,
  );
  expect(scripts.length).toBeGreaterThan(0);
  expect(scripts.reduce((sum, size) => sum + size)).toBeLessThan(250_000);
});
