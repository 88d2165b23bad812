import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { pageErrors, open, page, visit } from "./pages";

test("a mailbox is assigned to an agent, withdrawn and removed, which also hides the mail page", async () => {
  await open(sample(5));
  await visit("connections");
  await page.getByRole("link", { name: "Mail", exact: true }).press("Enter");
  await page.getByText("412 messages · unread: 3").waitFor();
  await page.getByRole("button", { name: "What an agent sees" }).press("Enter");
  await page.getByText("Tins for the spring").waitFor();
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "Give it to an agent" }).press("Enter");
  await page.getByRole("menuitem", { name: /^Ada/ }).press("Enter");
  await page.getByText("Reads it and leaves drafts").waitFor();
  await page.getByRole("switch", { name: "Let agents use Tea shop" }).press("Space");
  await page.getByText("Reads nothing while the mailbox is off").waitFor();
  await page.getByRole("button", { name: "Take Tea shop back from Ada" }).press("Enter");
  await page.getByText("No agent reads it yet").waitFor();

  await page.getByRole("button", { name: "More for Tea shop" }).press("Enter");
  await page.getByRole("menuitem", { name: "Remove" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).press("Enter");
  await page.getByRole("link", { name: "Mail", exact: true }).waitFor({ state: "detached" });
  expect(pageErrors).toEqual([]);
});
