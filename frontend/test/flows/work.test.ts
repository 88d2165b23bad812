import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { faults, open, page } from "./pages";

test("among thousands of finished runs a failed one is found, looked at and put away", async () => {
  await open(sample(5000));
  await page.evaluate(() => (location.hash = "#/work"));
  const runs = page.getByRole("list", { name: "Finished work" });
  await runs.getByRole("button").first().press("End");
  await runs.locator('[aria-posinset="4999"]').waitFor();
  await page.getByRole("searchbox").fill("vienna four");
  await page.getByRole("button", { name: "Filter" }).press("Enter");
  await page.getByRole("button", { name: "Outcome" }).press("Enter");
  await page.getByRole("option", { name: "Failed" }).press("Enter");
  await page.keyboard.press("Escape");
  const listed = (count: number) => runs.locator(`[aria-setsize="${count}"]`).first().waitFor();
  await listed(125);
  await runs.getByRole("button").first().press("Enter");
  await page.getByRole("alert").getByText("The service sent no answer").waitFor();
  await page.getByRole("button", { name: "Put away" }).press("Enter");
  await listed(124);
  expect(faults).toEqual([]);
});
