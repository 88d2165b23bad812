import { open, page, press, walk } from "./program";

walk("who goes back to a copy goes on with the accounts that still answer", async () => {
  await press("Connect Claude");
  const question = page.getByRole("textbox", { name: "Your question" });
  await question.waitFor();
  await open("settings/copies");
  await press("Back up now");
  // Until the new backup is complete, the first one in the list is from the first start and has no account.
  await page.getByRole("button", { name: "Back up now" }).and(page.locator(":not([aria-busy])")).waitFor();
  await page.getByRole("button", { name: "Restore…" }).first().press("Enter");
  const reloaded = page.waitForEvent("load");
  await press("Restore");
  await reloaded;
  await page.getByText("What you had before you went back").waitFor();
  await open("reception");
  await question.waitFor();
});
