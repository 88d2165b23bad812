import { existsSync, mkdirSync, readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import {
  answer,
  answers,
  choose,
  desktop,
  home,
  visit,
  page,
  timeout,
  scriptAgent,
  press,
  programTest,
} from "./program";

/** Returns the text of the file with this name in the agents' folder, undefined if there is none. */
function readCreatedFile(name: string): string | undefined {
  const folder = join(home, "Tavrel");
  const found = existsSync(folder)
    ? readdirSync(folder, { recursive: true, encoding: "utf8" }).find((path) => path.endsWith(`/${name}`))
    : undefined;
  return found && readFileSync(join(folder, found), "utf8");
}

programTest(
  "first start, account, run, approval and undo",
  async () => {
    scriptAgent("read", answers);
    await press("Connect Claude");
    const question = page.getByRole("textbox", { name: "Your question" });
    await question.fill("What is the third number?");
    await question.press("Enter");
    await page.getByRole("article").getByText(answer).waitFor();
    await page.getByRole("status").getByText(`Claude has finished. ${answer}`).waitFor();
    await page.getByRole("textbox", { name: "Ask a follow-up" }).fill("And the fourth?");
    await page.keyboard.press("Enter");
    await page.getByRole("list", { name: "Chats" }).waitFor();
    await page.getByRole("article").getByText(answer).nth(1).waitFor();

    await press("Edit");
    await page.getByRole("textbox", { name: "Your message" }).fill("What is the second number?");
    await page.keyboard.press("Enter");
    await page.getByText("2 of 2").waitFor();
    const fourth = page.getByRole("article").getByText("And the fourth?");
    expect(await fourth.count()).toBe(0);
    await press("Earlier version");
    await fourth.waitFor();

    await visit("agents/new");
    await page.getByRole("textbox", { name: "Name" }).fill("Ben");
    await page.getByRole("switch", { name: /^Works on a copy/ }).press("Space");
    await page.getByRole("switch", { name: /^Starts without your approval/ }).press("Space");
    await press("Create the agent");
    await press("New chat");

    scriptAgent("read", "write offer.txt Two teas for one", answers);
    const field = page.getByRole("textbox", { name: "Write to Ben" });
    await field.fill("Write an offer");
    await field.press("Enter");
    await page.getByRole("heading", { name: "Ben is ready and waiting for your approval" }).waitFor();
    await page.getByRole("link", { name: /^Work.*1/ }).press("Enter");
    await press("Let it start");
    await page.getByRole("main").getByText("These changes are in a copy, waiting for your review.").waitFor();
    expect(readCreatedFile("offer.txt")).toBeUndefined();
    await press("Apply");
    await page
      .getByRole("list", { name: "Finished work" })
      .getByRole("button", { name: /Write an offer/ })
      .press("Enter");
    await page.getByRole("main").getByText("These changes are in your folder.").waitFor();
    await press("Review");
    await page.getByText("Two teas for one").waitFor();
    expect(readCreatedFile("offer.txt")).toBe("Two teas for one\n");
    await press("offer.txt");
    await press("Show offer.txt in its folder");
    const opened = () => desktop.filter(({ target }) => target?.endsWith("/offer.txt")).map(({ desktop }) => desktop);
    await expect.poll(opened, { timeout }).toEqual(["open", "reveal"]);
    await press("Undo");
    await page.getByRole("main").getByText("1 file is back to how it was before.").waitFor();
    expect(readCreatedFile("offer.txt")).toBeUndefined();

    scriptAgent("read", "sleep 1000");
    await press("Open the chat");
    await field.fill("Write another one");
    await field.press("Enter");
    await press("Let it start");
    await press("Stop");
    await page.getByRole("main").getByText("You stopped this answer.").waitFor();

    const second = page.getByRole("article").getByText("Write another one");
    await press("Edit");
    await page.getByRole("textbox", { name: "Your message" }).fill("Write a letter");
    await page.keyboard.press("Enter");
    await second.waitFor({ state: "detached" });
    await press("Don't start");
    await second.waitFor();
    await page.getByRole("button", { name: "Try again" }).last().press("Enter");
    await page.keyboard.type("And a card"); // the space must not press the button again
    await second.waitFor({ state: "detached" });
    expect(await field.inputValue()).toBe("And a card");
  },
  300_000,
);

programTest("folders for agents are chosen in the settings", async () => {
  const files = join(home, "Files");
  mkdirSync(join(files, "Recipes"), { recursive: true });

  await visit("settings/folders");
  choose(join(home, "Workshop"));
  await press("Choose another…");
  await press("Use this folder");
  await page.getByText(join(home, "Workshop"), { exact: true }).waitFor();
  await expect.poll(() => existsSync(join(home, "Workshop")), { timeout }).toBe(true);

  choose(files);
  await press("Choose a folder…");
  const recipes = page.getByRole("switch", { name: "Recipes" });
  await recipes.press("Space");
  const isOn = () => expect.poll(() => recipes.isChecked(), { timeout }).toBe(true);
  await isOn();
  await page.reload();
  await isOn();
});
