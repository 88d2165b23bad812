import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { answer, answers, home, visit, page, timeout, scriptAgent, press, programTest } from "./program";

programTest(
  "chats are sorted by last use, show unread answers, and search results contain the matching line",
  async () => {
    await press("Connect Claude");
    await page.getByRole("textbox", { name: "Your question" }).waitFor();
    const list = page.getByRole("list", { name: "Chats" });
    const order = async () => {
      const titles = await list.getByRole("listitem").allInnerTexts();
      return titles.map((title) => title.split("\n")[0]);
    };
    const begin = async (text: string) => {
      await visit("chat/new");
      await page.getByRole("textbox", { name: "Write what you need" }).fill(text);
      await page.keyboard.press("Enter");
      await page.getByRole("article").getByText(answer).waitFor();
    };
    await page.setViewportSize({ width: 1200, height: 700 });
    await begin("Tea");
    await begin("Coffee");
    await expect.poll(order, { timeout }).toEqual(["Coffee", "Tea"]);

    scriptAgent("read", "wait elsewhere", answers);
    await list.getByRole("button", { name: /^Tea/ }).press("Enter");
    await page.getByRole("heading", { name: "Tea" }).waitFor();
    await page.getByRole("textbox", { name: /^Write to/ }).fill("And with milk?");
    await page.keyboard.press("Enter");
    await expect.poll(order, { timeout }).toEqual(["Tea", "Coffee"]);
    await list.getByRole("button", { name: /^Coffee/ }).press("Enter");
    await page.getByRole("heading", { name: "Coffee" }).waitFor();
    writeFileSync(join(home, "programs/elsewhere"), "");
    const news = list.getByRole("button", { name: /^Tea.*new$/ });
    await news.waitFor();
    await news.press("Enter");
    await news.waitFor({ state: "detached" });

    await page.getByRole("searchbox", { name: "Search chats" }).fill("milk");
    await page.getByText("1 chat found").waitFor();
    await list.getByText("And with milk?").waitFor();
  },
);

programTest("the result of a schedule is marked as unread until the user opens it", async () => {
  scriptAgent("read", answers);
  await visit("catalog/scheduled/new");
  await press("Hire Otto");
  await page.getByRole("textbox", { name: "The task" }).fill("Which plants need water?");
  const today = new Date().toLocaleDateString("en", { weekday: "long" });
  await page.getByRole("checkbox", { name: today }).uncheck({ force: true }); // so that it runs only on request
  await press("Create the schedule");
  await press("Run now");
  await page.getByRole("link", { name: "Catalog 1 waiting for you" }).waitFor();
  await page.getByRole("link", { name: "Read the report" }).press("Enter");
  await page.getByText(answer).first().waitFor();
  await page.getByRole("link", { name: "Catalog", exact: true }).waitFor();
});

programTest("an answer that was read in the Reception is not unread in the chats", async () => {
  await visit("reception");
  await page.getByRole("textbox", { name: "Your question" }).fill("Cocoa?");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Ask something else" }).waitFor();
  await visit("chat");
  await page.getByRole("searchbox", { name: "Search chats" }).fill("");
  await page
    .getByRole("list", { name: "Chats" })
    .getByRole("button", { name: /^Cocoa\?.*(now|ago)$/ })
    .waitFor();
});
