import { open, page, press, walk } from "./program";

walk("who goes back to a copy goes on with the accounts that still answer", async () => {
  await press("Connect Claude");
  const question = page.getByRole("textbox", { name: "Your question" });
  await question.waitFor();
  await open("settings/copies");
  await press("Back up now");
  await page.getByRole("button", { name: "See what's inside" }).first().press("Enter");
  const reloaded = page.waitForEvent("load");
  await press("Restore");
  await reloaded;
  await open("reception");
  await question.waitFor();
});
