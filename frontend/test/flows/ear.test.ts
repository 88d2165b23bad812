import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { faults, open, page, patience, visit } from "./pages";

const focused = () => page.evaluate(() => document.activeElement!.getAttribute("aria-label") ?? "");
const heading = () => page.evaluate(() => document.activeElement!.closest("h1")?.textContent);

/** As the app's own window has it, which says what WebKit hands on to nobody. */
async function listen() {
  await page.evaluate(() => {
    const said: string[] = [];
    Object.assign(window, { said, webkit: { messageHandlers: { speak: { postMessage: said.push.bind(said) } } } });
  });
  return (text: string) =>
    expect
      .poll(() => page.evaluate(() => (window as unknown as { said: string[] }).said.join("\n")), { timeout: patience })
      .toContain(text);
}

test("who goes by ear and keyboard hears what happens, and begins where the page begins", async () => {
  await open(sample(5));
  const hear = await listen();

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

  await visit("chat/chat-0");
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

test("a button that is gone after its press says what it did, and the keyboard goes on beside it", async () => {
  await open(sample(5));
  const hear = await listen();
  await page.waitForFunction(() => document.activeElement?.matches("main *"));

  await visit("plan/tasks");
  const tasks = page.getByRole("list", { name: "Tasks" });
  await tasks.getByRole("checkbox").first().press(" ");
  await hear("“Sign the new offer” is done");
  await expect.poll(focused, { timeout: patience }).toBe("Done: Taste the spring harvest");
  await tasks.getByRole("checkbox").last().press(" ");
  await expect.poll(focused, { timeout: patience }).toBe("Done: Ask the printer for a sample on thick paper");
  await page.keyboard.press("Control+j");
  await expect.poll(() => page.evaluate(() => document.activeElement!.tagName)).toBe("INPUT");

  await visit("chat/new/cleo");
  const field = page.getByRole("textbox", { name: /Cleo/ });
  await field.fill("A long answer, please");
  await field.press("Enter");
  await page.getByRole("button", { name: "Stop", exact: true }).press("Enter");
  await hear("You stopped this answer.");
  await expect.poll(() => page.evaluate(() => document.activeElement!.tagName)).toBe("TEXTAREA");

  await visit("promotion/guides");
  await page.getByRole("link", { name: "Posting times and results" }).press("Enter");
  await page.getByRole("button", { name: "All guides" }).waitFor();
  await expect.poll(heading, { timeout: patience }).toBeTruthy();

  await visit("promotion/posts");
  const approve = page.getByRole("button", { name: "Approve", exact: true }).first();
  await approve.waitFor();
  const described = await approve.evaluate(
    (button) => document.getElementById(button.getAttribute("aria-describedby")!)!.textContent,
  );
  expect(described).toMatch(/^.+, .+, .+/);
  expect(faults).toEqual([]);
});

test("the focus takes nobody back who scrolls on or marks words", async () => {
  await open(sample(500));
  await visit("chat");
  const chats = page.getByRole("list", { name: "Chats", exact: true });
  await chats.getByRole("button").nth(2).click();
  await page.getByRole("article").last().waitFor();
  await chats.hover();
  const scrolled = () => chats.evaluate((list) => list.parentElement!.scrollTop);
  for (let times = 1; times <= 5; times++) {
    await page.mouse.wheel(0, 400);
    await expect.poll(scrolled, { timeout: patience }).toBe(times * 400);
  }

  await visit("settings/general");
  await page.getByRole("heading", { name: "About" }).click();
  await page.evaluate(async () => {
    document.body.append(document.createElement("p"));
    await new Promise((done) => setTimeout(done));
  });
  expect(await page.evaluate(() => document.activeElement!.tagName)).toBe("MAIN");
  expect(faults).toEqual([]);
});
