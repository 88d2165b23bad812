import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { pageErrors, open, page, visit } from "./pages";

test("a failed run is found among thousands, opened and hidden", async () => {
  await open(sample(5000));
  await visit("work");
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
  await page.getByRole("button", { name: "Hide" }).press("Enter");
  await listed(124);
  expect(pageErrors).toEqual([]);
});

test("a run that continues another one has the title of its chat", async () => {
  const records = sample(5);
  const [chat] = records.conversations!;
  const now = Date.now() / 1000;
  const run = { id: "further", conversationId: chat.id, agentId: "ada", status: "completed", finishedAt: now };
  records.tasks!.push({ ...run, createdAt: now, prompt: "Continue where you left off.", output: "Done" });
  await open(records);
  await visit("work");
  await page.getByRole("list", { name: "Finished work" }).getByText(chat.title).first().waitFor();
  await visit("work/further");
  await page.getByRole("heading", { name: chat.title }).waitFor();
  await visit("plan/journal");
  await page.locator(`main a[href="#/chat/${chat.id}"]`, { hasText: chat.title }).first().waitFor();
  expect(await page.getByText("Continue where you left off.").count()).toBe(0);
  expect(pageErrors).toEqual([]);
});

test("statistics are accessible to screen readers, and a year is shown in weeks", async () => {
  await open(sample(1000));
  await visit("work/statistics");
  await page.getByRole("list", { name: "Agents" }).getByText("Cleo").waitFor();
  const columns = page.getByRole("list", { name: "Runs", exact: true }).getByRole("listitem");
  expect(await columns.count()).toBe(30);
  expect(await columns.last().textContent()).toMatch(/: \d+ done/);
  await page.getByRole("radio", { name: "A year" }).press("Space");
  await page.getByRole("heading", { name: "By week" }).waitFor();
  expect(await columns.count()).toBe(53);
  expect(pageErrors).toEqual([]);
});

test("statistics are readable without known token counts", async () => {
  const usage_report = () => {
    throw new Error("Windows data protection failed; local data was not reset");
  };
  await open(sample(100), { usage_report });
  await visit("work/statistics");
  await page.getByRole("list", { name: "Agents" }).getByText("Cleo").waitFor();
  await page.getByRole("alert").getByText("The encrypted data could not be opened").waitFor();
});

test("an account shows its limits, with a warning in the chat before it is exhausted", async () => {
  await open(sample(10));
  await visit("connections");
  const limit = page.getByRole("meter", { name: "5 hours" }).first();
  expect(await limit.getAttribute("aria-valuenow")).toBe("93");
  await visit("chat/chat-0");
  await page.getByRole("status").getByText("Claude has used 93% of its limit").waitFor();
  expect(pageErrors).toEqual([]);
});
