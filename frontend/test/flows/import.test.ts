import { join, resolve } from "node:path";
import { expect } from "vitest";
import { answer, choose, home, visit, page, timeout, press, programTest, workspace } from "./program";

programTest(
  "imported conversations have their pictures and can be continued, and importing them again adds nothing",
  async () => {
    const importFile = async (result: RegExp) => {
      await visit("settings/import");
      choose(resolve("../tests/imports/files/chatgpt-2026.zip"));
      await press("Choose files…");
      await page.getByText("5 chats · 23 messages").waitFor();
      await press("Import this");
      await page.getByText(result).first().waitFor();
    };
    await importFile(/5 new chats · 23 new messages · 5 pictures and files/);
    await press("Go to chats");
    const chats = page.getByRole("list", { name: "Chats" });
    await chats.getByRole("button", { name: /^Poster for the roses/ }).press("Enter");
    await page.getByText("Here is your poster.").waitFor();
    const pictures = page.getByRole("article").getByRole("img");
    await expect.poll(() => pictures.count(), { timeout }).toBe(2);
    choose(join(home, "poster.json"));
    await press("More for Poster for the roses");
    await page.getByRole("menuitem", { name: "Save as a file…" }).press("Enter");
    await page.getByText(/^Saved as .*poster\.json$/).waitFor();

    await visit("reception");
    await press("Connect Claude");
    await page.getByRole("textbox", { name: "Your question" }).waitFor();
    await visit("chat");
    await chats.getByRole("button", { name: /^Poster for the roses/ }).press("Enter");
    for (const [count, message] of ["Make it red", "And larger"].entries()) {
      await page.getByRole("textbox", { name: /^Write/ }).fill(message);
      await page.keyboard.press("Enter");
      await page.getByRole("article").getByText(answer).nth(count).waitFor();
    }

    // An agent can continue the imported chat, too.
    await workspace("save", {
      kind: "agents",
      value: { id: "ada", name: "Ada", role: "", permission: "read-only", autoApprove: true },
    });
    await page.reload();
    await chats
      .getByRole("button", { name: /^Poster for the roses/ })
      .last()
      .press("Enter");
    await press("Who should do it? Without an agent");
    await page.getByRole("option", { name: "Ada" }).press("Enter");
    await page.getByRole("textbox", { name: "Write to Ada" }).fill("Make it blue");
    await page.keyboard.press("Enter");
    await page.getByRole("article", { name: "Answer from Ada" }).getByText(answer).waitFor();

    await importFile(/You already have everything in it/);
    await page.getByRole("group", { name: "1 chat" }).getByText("Poster for the roses").waitFor();
    await press("Name it…");
    await page.getByRole("textbox", { name: "Name" }).fill("Flower shop");
    await page.keyboard.press("Enter");
    await press("Go to project");
    await page.getByRole("heading", { name: "Flower shop" }).waitFor();
  },
);
