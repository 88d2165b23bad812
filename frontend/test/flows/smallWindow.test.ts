import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { pageErrors, open, page } from "./pages";

/** A name of 300 characters, whose first word is wider than the page. */
const longName =
  `Donaudampfschifffahrtselektrizitätenhauptbetriebswerkbauunterbeamtengesellschaft ${"and its friends ".repeat(14)}`.trim();

/** Gives this name to one record of each kind that users can name. */
function withLongWords(records: ReturnType<typeof sample>) {
  const [first] = records.conversations!;
  const [agent] = records.agents!;
  const [project] = records.projects!;
  const watch = records.settings!.find(({ id }) => id === "schedule:jobs");
  Object.assign(first, { title: longName });
  Object.assign(agent, { name: longName, role: longName });
  Object.assign(project, { name: longName });
  Object.assign(watch, { name: longName });
  return records;
}

test("in a small window, every page fits and an open chat can be continued", async () => {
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
  const tall: string[] = [];
  for (const place of [...(await ways("nav")), "#/projects/shop"]) {
    await show(place);
    for (const part of new Set([place, ...(await ways("main nav"))])) {
      await show(part);
      // A part of the page that scrolls vertically must not scroll horizontally, too.
      const isWide = await page.evaluate(() =>
        [...document.querySelectorAll("main, main *")].some(
          (element) =>
            element.scrollHeight > element.clientHeight + 1 &&
            element.scrollWidth > element.clientWidth + 1 &&
            getComputedStyle(element).overflowY === "auto",
        ),
      );
      if (isWide) wide.push(part);
      const isTall = await page.evaluate(
        (name) =>
          [...document.querySelectorAll("main *")].some((it) => it.textContent === name && it.clientHeight > 80),
        longName,
      );
      if (isTall) tall.push(part);
    }
  }
  expect({ wide, tall }).toEqual({ wide: [], tall: [] });

  await show("#/agents");
  await page.getByText(longName, { exact: true }).first().hover();
  await page.getByTitle(longName).waitFor();

  await show("#/chat/chat-0");
  const field = page.getByRole("textbox", { name: /^Write to/ });
  await field.fill("And the cups?");
  const send = await page.getByRole("button", { name: "Send", exact: true }).boundingBox();
  expect(send!.x + send!.width).toBeLessThan(520);
  expect(pageErrors).toEqual([]);
});
