import { expect, test } from "vitest";
import { boards } from "../../dev/boards";
import { sample } from "../../dev/sample";
import { pageErrors, open, page, timeout, visit } from "./pages";

const focused = () => page.evaluate(() => document.activeElement!.getAttribute("aria-label") ?? "");
const heading = () => page.evaluate(() => document.activeElement!.closest("h1")?.textContent);
/** Waits until the page has moved the focus on from a removed element, which takes it a few milliseconds. */
const goesOn = () => page.waitForFunction(() => document.activeElement !== document.body);

/**
 * Simulates the handler of the app's window for announcements that WebKit doesn't pass on to screen readers. Returns a
 * function that waits for a text.
 */
async function listen() {
  await page.evaluate(() => {
    const said: string[] = [];
    Object.assign(window, { said, webkit: { messageHandlers: { speak: { postMessage: said.push.bind(said) } } } });
  });
  return (text: string) =>
    expect
      .poll(() => page.evaluate(() => (window as unknown as { said: string[] }).said.join("\n")), { timeout })
      .toContain(text);
}

test("changes are announced to screen readers, and the focus moves to new pages, notifications and dialogs", async () => {
  await open(sample(5));
  const hear = await listen();

  await page.waitForFunction(() => document.activeElement?.matches("main *")); // the first page takes the focus, too
  await page.locator('nav a[href="#/projects"]').press("Enter");
  await expect.poll(() => page.title(), { timeout }).toBe("Projects – Tavrel");
  await expect.poll(heading, { timeout }).toBeTruthy();

  await page.locator('nav a[href="#/chat"]').press("Enter");
  await page.getByRole("searchbox", { name: "Search chats" }).fill("landlord");
  await hear("1 chat found");
  await page.getByRole("button", { name: /^More for A letter/ }).press("Enter");
  await page.getByRole("menuitem", { name: "Archive" }).press("Enter");
  await hear("Chat archived. Undo");
  await goesOn();
  await page.keyboard.press("Tab"); // leads to the notice, which would be gone before one has tabbed through the page
  await expect.poll(() => page.evaluate(() => document.activeElement!.textContent)).toBe("Undo");
  await page.keyboard.press("Enter");
  await expect
    .poll(() => page.evaluate(() => document.activeElement!.closest("main ul, [role=list]")?.ariaLabel))
    .toBe("Chats");
  await page.getByRole("button", { name: /^More for A letter/ }).press("Enter");
  await page.getByRole("menuitem", { name: "Archive" }).press("Enter");
  await page.getByRole("button", { name: "Undo" }).waitFor();
  // From a text field, Tab doesn't lead to the notice.
  await page.getByRole("searchbox", { name: "Search chats" }).press("Tab");
  expect(await page.evaluate(() => document.activeElement!.textContent)).not.toBe("Undo");

  await visit("chat/chat-0");
  await page.getByRole("article").last().waitFor();
  await page.locator("[data-conversation] > div").focus();
  await page.keyboard.press("ArrowUp");
  await expect.poll(focused, { timeout }).toMatch(/^Answer from/);
  await page.keyboard.press("ArrowUp");
  await expect.poll(focused, { timeout }).toBe("You wrote");

  await page.keyboard.press("F2");
  const dialog = page.getByRole("dialog");
  await dialog.getByRole("button").last().focus();
  await page.keyboard.press("Tab");
  await expect.poll(focused, { timeout }).toBe("Close");
  await page.keyboard.press("Shift+Tab");
  expect(
    await dialog
      .getByRole("button")
      .last()
      .evaluate((last) => last === document.activeElement),
  ).toBe(true);
  expect(pageErrors).toEqual([]);
});

test("an action whose button disappears is announced, and the focus moves to the next element", async () => {
  await open(sample(5));
  const hear = await listen();
  await page.waitForFunction(() => document.activeElement?.matches("main *"));

  await visit("plan/tasks");
  const tasks = page.getByRole("list", { name: "Tasks" });
  await tasks.getByRole("checkbox").first().press(" ");
  await hear("“Sign the new offer” is done");
  await expect.poll(focused, { timeout }).toBe("Done: Taste the spring harvest");
  await tasks.getByRole("checkbox").last().press(" ");
  await expect.poll(focused, { timeout }).toBe("Done: Ask the printer for a sample on thick paper");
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
  await expect.poll(heading, { timeout }).toBeTruthy();

  await visit("promotion/posts");
  const approve = page.getByRole("button", { name: "Approve", exact: true }).first();
  await approve.waitFor();
  const described = await approve.evaluate(
    (button) => document.getElementById(button.getAttribute("aria-describedby")!)!.textContent,
  );
  expect(described).toMatch(/^.+, .+, .+/);
  expect(pageErrors).toEqual([]);
});

test("the focus isn't moved back after scrolling, a click on text or closing a notification", async () => {
  await open(sample(500));
  await visit("chat");
  const chats = page.getByRole("list", { name: "Chats", exact: true });
  await chats.getByRole("button").nth(2).click();
  await page.getByRole("article").last().waitFor();
  await chats.hover();
  const scrolled = () => chats.evaluate((list) => list.parentElement!.scrollTop);
  for (let times = 1; times <= 5; times++) {
    await page.mouse.wheel(0, 400);
    await expect.poll(scrolled, { timeout }).toBe(times * 400);
  }

  await visit("settings/general");
  await page.getByRole("heading", { name: "About" }).click();
  await page.evaluate(async () => {
    document.body.append(document.createElement("p"));
    await new Promise((done) => setTimeout(done));
  });
  expect(await page.evaluate(() => document.activeElement!.tagName)).toBe("MAIN");

  await visit("chat");
  const undo = page.getByRole("button", { name: "Undo" });
  const archive = async () => {
    await chats.getByRole("button", { name: /^More/ }).first().press("Enter");
    await page.getByRole("menuitem", { name: "Archive" }).press("Enter");
    await undo.waitFor();
    await goesOn();
  };
  await archive();
  await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await undo.waitFor({ state: "detached" });
  await archive();
  await page.evaluate(() => (document.activeElement as HTMLElement).blur()); // like a click on an empty area
  await page.getByRole("button", { name: "Close" }).evaluate((close: HTMLElement) => close.click());
  await undo.waitFor({ state: "detached" });
  expect(await page.evaluate(() => document.activeElement!.tagName)).toBe("BODY");
  expect(pageErrors).toEqual([]);
});

test("the command palette keeps all letters for the search, and announces its first result after a pause", async () => {
  await open(sample(5));
  const hear = await listen();
  await page.waitForFunction(() => document.activeElement?.matches("main *"));
  await page.keyboard.press("Control+k");
  const search = page.getByRole("combobox", { name: "Search or do something" });
  await search.pressSequentially("settings");
  await hear("Go to Settings");
  const named = () => search.getAttribute("aria-activedescendant");
  expect(await named()).toBeNull();
  expect(await page.getByRole("option", { selected: true }).count()).toBe(0);
  await page.keyboard.press("ArrowDown");
  await expect.poll(named, { timeout }).toBeTruthy();
  await search.press("s");
  await expect.poll(named, { timeout }).toBeNull();
  expect(pageErrors).toEqual([]);
});

test("opened tabs and boards are announced, and all cards have accessible names", async () => {
  const [garden] = boards();
  garden.cards = [{ id: "lake", kind: "image", image: "gone.jpg" }];
  await open({ ...sample(5), boards: [garden] });
  const hear = await listen();
  await visit("plan");
  await page.waitForFunction(() => document.activeElement?.matches("main input"));
  await visit("plan/calendar");
  await hear("Calendar");
  await visit("projects/boards");
  await page.getByRole("link", { name: /^Garden/ }).press("Enter");
  await hear("Garden behind the shop");
  await page.getByRole("list", { name: "Cards" }).getByRole("button", { name: "Picture" }).press("Enter");
  await page.getByRole("dialog").getByRole("region", { name: "Picture" }).waitFor();
});

test("an overloaded service is announced once, and selected lines of a diff are copied unchanged", async () => {
  const records = sample(5);
  const run = records.tasks!.find(({ pendingMerge }) => pendingMerge);
  const retry = (number: number) => ({ kind: "retry", text: "", at: number, number, most: 10 });
  records.tasks = [run, { ...run, id: "busy", status: "running", pendingMerge: false, output: "", activity: [] }];
  await open(records);
  const hear = await listen();
  await visit("work/busy");
  await page.getByText("is thinking…").waitFor();
  for (const number of [1, 2, 3]) {
    const detail = { event: "quarn:task-progress", payload: { id: "busy", activity: [retry(number)] } };
    await page.evaluate((detail) => window.dispatchEvent(new CustomEvent("tavrel-event", { detail })), detail);
    await page.getByRole("status").getByText(`Attempt ${number} of 10`).first().waitFor();
  }
  await hear("Attempt 2 of 10");
  const said = await page.evaluate(() => (window as unknown as { said: string[] }).said.join());
  expect(said.match(/Attempt \d/g)).toEqual(["Attempt 2"]);

  await visit(`work/${run.id}`);
  await page.getByRole("button", { name: "Review", exact: true }).press("Enter");
  const copied = await page
    .getByRole("table")
    .filter({ hasText: "removed" })
    .evaluate((table: HTMLTableElement) => {
      const numbers = [...table.rows].at(-1)!.cells[1]!; // a selection of whole lines often ends there
      return [table, numbers].map((end) => {
        getSelection()!.setBaseAndExtent(table, 0, end, 1);
        const copy = new ClipboardEvent("copy", { bubbles: true, cancelable: true, clipboardData: new DataTransfer() });
        table.dispatchEvent(copy);
        return copy.clipboardData!.getData("text/plain");
      });
    });
  expect(copied).toEqual(["const tax = 0.2;\nconst tax = 0.21;", "const tax = 0.2;\n"]);
});
