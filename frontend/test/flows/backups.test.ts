import { visit, page, press, programTest } from "./program";

programTest("after a backup was restored, accounts that still work stay connected", async () => {
  await press("Connect Claude");
  const question = page.getByRole("textbox", { name: "Your question" });
  await question.waitFor();
  await visit("settings/copies");
  await press("Back up now");
  // Until the new backup is complete, the first one in the list is from the first start and has no account.
  await page.getByRole("button", { name: "Back up now" }).and(page.locator(":not([aria-busy])")).waitFor();
  await page.getByRole("button", { name: "Restore…" }).first().press("Enter");
  const reloaded = page.waitForEvent("load");
  await press("Restore");
  await reloaded;
  await page.getByText("What you had before you went back").waitFor();
  await visit("reception");
  await question.waitFor();
});
