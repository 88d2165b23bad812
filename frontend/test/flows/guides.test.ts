import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { connected, pageErrors, open, page, visit } from "./pages";

test("a guide is found by a word, read and passed to an agent, and the list keeps its position", async () => {
  await open(sample(5));
  await visit("promotion/guides");
  const far = page.getByRole("link", { name: "Posting times and results" });
  await far.press("Enter");
  await page.getByRole("heading", { name: "Posting times and results" }).waitFor();
  await page.getByRole("link", { name: "Measuring what worked" }).press("Enter");
  await page.getByRole("heading", { name: "Measuring what worked" }).waitFor();
  await page.getByRole("button", { name: "All guides" }).press("Enter");
  await far.waitFor();
  const { y } = (await far.boundingBox())!;
  expect(y).toBeGreaterThan(0);
  expect(y).toBeLessThan(600);

  await page.getByRole("searchbox").fill("tulips");
  await page.getByRole("searchbox").press("Enter");
  await page.getByRole("button", { name: "Let Cleo do this" }).press("Enter");
  await page.getByRole("radio", { name: /Cleo/, checked: true }).waitFor();
  expect(await page.getByRole("textbox").inputValue()).toContain("“Posts and brand voice” (copy)");
  expect(pageErrors).toEqual([]);
});

test("following a guide without an agent creates one", async () => {
  await open(connected());
  await visit("promotion/guides/offers");
  await page.getByRole("button", { name: "Hire Mila for this" }).press("Enter");
  await page.getByRole("radio", { name: /Mila/, checked: true }).waitFor();
  expect(await page.getByRole("textbox").inputValue()).toContain("“Offers and pricing hooks”");
  expect(pageErrors).toEqual([]);
});
