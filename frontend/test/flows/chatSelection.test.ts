import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { pageErrors, open, page, timeout, visit } from "./pages";

const list = () => page.getByRole("list", { name: "Chats" });
const bar = () => page.getByRole("toolbar");
const selectedCount = async () => Number((await bar().getByRole("status").textContent())!.replace(/\D/g, ""));
const row = (place: number) => list().locator(`[aria-posinset="${place}"]`);
const choose = async (name: string) => {
  await bar().getByRole("button", { name: "Move to project" }).press("Enter");
  await page.getByRole("menuitem", { name }).press("Enter");
};
const undo = () => page.getByRole("status").getByRole("button", { name: "Undo" }).last().press("Enter");

test("chats are selected by mouse, also in long ranges, and moved to a project and back", async () => {
  const records = sample();
  records.projects!.push({ id: "garden", name: "Garden" });
  await open(records);
  const inShop = () => records.conversations!.filter(({ organization }) => organization?.projectId === "shop").length;
  const before = inShop();
  await visit("chat");
  await row(3)
    .getByRole("button")
    .first()
    .click({ modifiers: ["Control"] });
  await bar().getByText("1 selected").waitFor();
  await row(5).getByRole("checkbox").click();
  await bar().getByText("2 selected").waitFor();
  await row(5).getByRole("checkbox").press("End");
  const last = list().getByRole("checkbox", { name: /19998/ });
  await last.click({ modifiers: ["Shift"] });
  await expect.poll(selectedCount).toBeGreaterThan(19_000);
  await page.keyboard.press("Escape");
  await bar().waitFor({ state: "detached" });

  await page.getByRole("searchbox").fill("vienna");
  await list()
    .getByRole("button", { name: /landlord/ })
    .first()
    .waitFor({ state: "detached" });
  await list()
    .getByRole("button", { name: /^Trip/ })
    .first()
    .click({ modifiers: ["Control"] });
  await bar().getByRole("button", { name: /^All/ }).click();
  await expect.poll(selectedCount).toBeGreaterThan(1000);
  const ofVienna = await selectedCount();
  await page.getByRole("searchbox").fill("landlord");
  await list()
    .getByRole("checkbox", { name: /landlord/ })
    .first()
    .press("Control+a");
  await expect.poll(selectedCount).toBeGreaterThan(ofVienna + 1000);
  const all = await selectedCount();
  await choose("Tea shop");
  await page
    .getByRole("status")
    .getByText(/chats moved/)
    .waitFor();
  expect(inShop()).toBe(before + all);
  await undo();
  await expect.poll(inShop, { timeout }).toBe(before);
  expect(pageErrors).toEqual([]);
});

test("chats are selected by keyboard and menu, archived and restored", async () => {
  const records = sample(40);
  await open(records);
  const archived = () => records.conversations!.filter(({ organization }) => organization?.archived).length;
  await visit("chat");
  await row(1).getByRole("button", { name: /^More/ }).press("Enter");
  for (const key of ["ArrowDown", "ArrowUp", "Enter"]) await page.keyboard.press(key); // "Select" is the first item
  await row(1).getByRole("checkbox").press("Shift+ArrowDown");
  for (const key of ["Shift+ArrowDown", "Shift+ArrowDown", "Shift+ArrowUp"]) await page.keyboard.press(key);
  await bar().getByText("3 selected").waitFor();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Space");
  await bar().getByText("4 selected").waitFor();
  records.conversations!.splice(0, 1); // deleted meanwhile, by an agent or in another window
  await bar().getByRole("button", { name: "Archive" }).press("Enter");
  await page.getByRole("status").getByText("3 chats archived").waitFor();
  expect(archived()).toBe(3);
  await page.waitForFunction(() => document.activeElement?.closest('[role="list"]'));
  await undo();
  await expect.poll(archived, { timeout }).toBe(0);

  await row(3).getByRole("button").first().press("Control+Space");
  await page.keyboard.press("Shift+ArrowDown");
  await bar().getByRole("button", { name: "Delete" }).press("Enter");
  await page.getByRole("status").getByText("2 chats deleted").waitFor();
  await bar().waitFor({ state: "detached" });
  await undo();
  await list().getByRole("button").first().press("Control+a");
  await bar().getByText("39 selected").waitFor();
  expect(pageErrors).toEqual([]);
});

test("earlier chats are added to a project from its page", async () => {
  await open(sample(40));
  await visit("projects/shop");
  await page.getByRole("button", { name: "Add earlier chats" }).press("Enter");
  await page.getByRole("searchbox").fill("vienna");
  await list().getByRole("checkbox", { name: /^Trip/ }).first().press("Space");
  await bar()
    .getByRole("button", { name: /^Add to/ })
    .press("Enter");
  await page.getByRole("status").getByText("1 chat moved").waitFor();
  await page.getByRole("main").getByRole("link", { name: /^Trip/ }).first().waitFor();
  expect(pageErrors).toEqual([]);
});

test("restoring a backup also restores a chat that was just deleted", async () => {
  const records = sample(40);
  await open(records);
  await visit("settings/copies");
  await page.getByRole("button", { name: "Back up now" }).press("Enter");
  await page.getByRole("button", { name: "Restore…" }).waitFor();
  await visit("chat");
  await row(5).getByRole("button").first().press("Control+Space");
  await bar().getByRole("button", { name: "Delete" }).press("Enter");
  await page.getByRole("status").getByText("Chat deleted").waitFor();
  await visit("settings/copies");
  await page.getByRole("button", { name: "Restore…" }).press("Enter");
  const reloaded = page.waitForEvent("load");
  await page.getByRole("dialog").getByRole("button", { name: "Restore" }).press("Enter");
  await reloaded;
  await visit("chat");
  await row(3).getByRole("button").first().waitFor();
  expect(records.conversations).toHaveLength(40);
  expect(pageErrors).toEqual([]);
});

test("a notification doesn't cover the actions for selected chats", async () => {
  await open(sample(40));
  await visit("chat");
  await row(3).getByRole("button").first().press("Control+Space");
  await bar().getByRole("button", { name: "Delete" }).press("Enter");
  await page.getByRole("status").getByText("An agent still works in this chat").waitFor();
  await bar().getByRole("button", { name: "Archive" }).click();
  await page.getByRole("status").getByText("1 chat archived").waitFor();
  expect(pageErrors).toEqual([]);
});
