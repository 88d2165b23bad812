import { expect } from "vitest";
import { answers, open, page, patience, play, press, walk } from "./program";

const focused = () => page.evaluate(() => document.activeElement!.tagName);

walk(
  "what an agent may do for good is told, listed and taken back, and the keyboard stays where one writes",
  async () => {
    await press("Connect Claude");
    await page.getByRole("textbox", { name: "Your question" }).waitFor();
    await open("agents/new");
    await page.getByRole("textbox", { name: "Name" }).fill("Ben");
    await press("Create the agent");
    await press("New chat");

    const field = page.getByRole("textbox", { name: /Ben/ });
    const ask = async (text: string, answer: string) => {
      play("read", `ask ${text}.txt Tea`, answers);
      await field.fill(text);
      await field.press("Enter");
      await press(answer);
      await expect.poll(focused, { timeout: patience }).toBe("TEXTAREA");
      await page.getByRole("status").getByText("Ben has finished").waitFor();
    };
    await ask("one", "Allow once");
    await ask("two", "Always allow");

    await open("agents");
    await press("More for Ben");
    await page.getByRole("menuitem", { name: "Edit" }).press("Enter");
    await page.getByText("every file that it writes").waitFor();
    await press("Withdraw: every file that it writes");
    await press("Save");
    await press("New chat");
    await ask("three", "No");
  },
);
