import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { faults, open, page, patience } from "./pages";

const focused = () => page.evaluate(() => document.activeElement!.getAttribute("aria-label") ?? "");
const heading = () => page.evaluate(() => document.activeElement!.closest("h1")?.textContent);

test("who goes by ear and keyboard hears what happens, and begins where the page begins", async () => {
  await open(sample(5));
  // As the app's own window has it, which says what WebKit hands on to nobody.
  await page.evaluate(() => {
    const said: string[] = [];
    Object.assign(window, { said, webkit: { messageHandlers: { speak: { postMessage: said.push.bind(said) } } } });
  });
  const hear = (text: string) =>
    expect
      .poll(() => page.evaluate(() => (window as unknown as { said: string[] }).said.join("\n")), { timeout: patience })
      .toContain(text);

  await page.waitForFunction(() => document.activeElement?.matches("main *")); // the first page takes the focus, too
  await page.locator('nav a[href="#/projects"]').press("Enter");
  await expect.poll(() => page.title(), { timeout: patience }).toBe("Projects – Tavrel");
  await expect.poll(heading, { timeout: patience }).toBeTruthy();

  await page.locator('nav a[href="#/chat"]').press("Enter");
  await page.getByRole("searchbox", { name: "Search chats" }).fill("landlord");
  await hear("1 chat found");
  await page.getByRole("button", { name: /^More for A letter/ }).press("Enter");
  await page.getByRole("menuitem", { name: "Archive" }).press("Enter");
  await hear("Chat archived. Undo");

  await page.evaluate(() => (location.hash = "#/chat/chat-0"));
  await page.getByRole("article").last().waitFor();
  await page.locator("[data-conversation] > div").focus();
  await page.keyboard.press("ArrowUp");
  await expect.poll(focused, { timeout: patience }).toMatch(/^Answer from/);
  await page.keyboard.press("ArrowUp");
  await expect.poll(focused, { timeout: patience }).toBe("You wrote");

  await page.keyboard.press("F2");
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button").last().focus();
  await page.keyboard.press("Tab");
  await expect.poll(focused, { timeout: patience }).toBe("Close");
  await page.keyboard.press("Shift+Tab");
  expect(
    await dialog
      .getByRole("button")
      .last()
      .evaluate((last) => last === document.activeElement),
  ).toBe(true);
  expect(faults).toEqual([]);
});
