import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { faults, open, page } from "./pages";

/** Where a person gives things names, one of them is a word that is wider than the page. */
function withLongWords(records: ReturnType<typeof sample>) {
  const word = "Donaudampfschifffahrtselektrizitätenhauptbetriebswerkbauunterbeamtengesellschaft";
  const [first] = records.conversations!;
  const [agent] = records.agents!;
  const [project] = records.projects!;
  const watch = records.settings!.find(({ id }) => id === "schedule:jobs");
  Object.assign(first, { title: word });
  Object.assign(agent, { role: word });
  Object.assign(project, { name: word });
  Object.assign(watch, { name: word });
  return records;
}

test("a tiling desktop gives the window little room: every page fits, and an open chat can be answered", async () => {
  await open(withLongWords(sample(5)));
  await page.setViewportSize({ width: 520, height: 600 });
  const ways = (within: string) =>
    page.locator(`${within} a`).evaluateAll((links) => links.map((link) => link.getAttribute("href")!));
  const show = async (place: string) => {
    await page.evaluate((hash) => (location.hash = hash), place);
    const main = page.locator("main");
    await main.getByRole("heading").or(main.getByRole("listitem")).first().waitFor();
  };
  await page.locator("nav a").first().waitFor();
  const wide: string[] = [];
  for (const place of [...(await ways("nav")), "#/projects/shop"]) {
    await show(place);
    for (const part of new Set([place, ...(await ways("main nav"))])) {
      await show(part);
      // A scroller of the page that goes up and down must not go sideways, too.
      const isWide = await page.evaluate(() =>
        [...document.querySelectorAll("main, main *")].some(
          (element) =>
            element.scrollHeight > element.clientHeight + 1 &&
            element.scrollWidth > element.clientWidth + 1 &&
            getComputedStyle(element).overflowY === "auto",
        ),
      );
      if (isWide) wide.push(part);
    }
  }
  expect(wide).toEqual([]);

  await show("#/chat/chat-0");
  const field = page.getByRole("textbox", { name: /^Write to/ });
  await field.fill("And the cups?");
  const send = await page.getByRole("button", { name: "Send", exact: true }).boundingBox();
  expect(send!.x + send!.width).toBeLessThan(520);
  expect(faults).toEqual([]);
});
