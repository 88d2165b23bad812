import { resolve } from "node:path";
import { expect } from "vitest";
import { answers, choose, visit, page, timeout, scriptAgent, press, programTest } from "./program";

const cards = () => page.getByRole("list", { name: "Cards" }).getByRole("listitem");

programTest("the user adds a picture to a new board, and an agent adds requested cards", async () => {
  await press("Connect Claude");
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  await visit("projects/boards");
  await press("New board");
  await page.getByRole("textbox", { name: "What is it about?" }).fill("Trip to the lake");
  await page.keyboard.press("Enter");
  const photo = resolve("public/brand/tavrel-app.png");
  choose(photo);
  await press("Add");
  await page.getByRole("menuitem", { name: "Pictures from this computer" }).press("Enter");
  const picture = cards().getByRole("img");
  await picture.waitFor();
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth), { timeout }).toBe(480);

  const boat = { board: "Trip to the lake", kind: "goal", title: "Book the boat" };
  scriptAgent("read", `use tavrel_vision add_card ${JSON.stringify(boat)}`, answers);
  await press("Ask an agent");
  const message = page.getByRole("textbox", { name: "Write what you need" });
  await message.press("End");
  await page.keyboard.type("what we still have to do");
  await page.keyboard.press("Enter");
  await press("Open Trip to the lake");
  await cards().filter({ hasText: "Book the boat" }).waitFor();
  expect(await cards().count()).toBe(2);
});
