import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { faults, open, page, patience } from "./pages";

test("a message that is refused stays, and its next try opens no second chat", async () => {
  let opened = 0;
  await open(sample(3), {
    create_run: () => {
      opened++;
      throw new Error("Check and connect this account before sending");
    },
  });
  await page.evaluate(() => (location.hash = "#/chat/new/ada"));
  const field = page.getByRole("textbox", { name: "Write to Ada" });
  await field.fill("Important words");
  await field.press("Enter");
  await page.getByRole("alert").getByText("not connected").waitFor();
  await field.press("Enter");
  await expect.poll(() => opened, { timeout: patience }).toBe(2);
  await page.getByRole("alert").waitFor();
  expect(await field.inputValue()).toBe("Important words");
  expect(await page.getByRole("list", { name: "Chats" }).getByRole("listitem").count()).toBe(4);
});

test("one of twenty thousand chats is found, named, archived and deleted, and comes back", async () => {
  await open(sample());
  await page.evaluate(() => (location.hash = "#/chat"));
  const chats = page.getByRole("list", { name: "Chats" });
  await chats
    .getByRole("button", { name: /Prices/ })
    .first()
    .focus();
  await page.keyboard.press("End");
  await chats.getByText("19998").waitFor();
  await page.keyboard.press("Control+Shift+F");
  await page.keyboard.type("vienna 19997");
  await chats.getByRole("button", { name: /Vienna.* 19997/ }).press("Enter");
  await page.getByRole("heading", { name: /Vienna.* 19997/ }).waitFor();
  await page.keyboard.press("F2");
  await page.keyboard.type("Weekend");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Weekend" }).waitFor();
  await page.getByRole("searchbox").fill("weekend");
  await chats.getByText("Weekend").waitFor();
  for (const [choice, said] of [
    ["Archive", "Chat archived"],
    ["Delete", "Chat deleted"],
  ] as const) {
    await chats.getByRole("button", { name: "More" }).press("Enter");
    await page.getByRole("menuitem", { name: choice }).press("Enter");
    await page.getByRole("status").getByText(said).waitFor();
    await page.getByText("No chat fits.").waitFor();
    await page.getByRole("status").getByRole("button", { name: "Undo" }).last().press("Enter");
    await chats.getByText("Weekend").waitFor();
  }
  expect(faults).toEqual([]);
});
