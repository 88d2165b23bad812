import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { connected, pageErrors, open, page, visit } from "./pages";

const button = (name: string | RegExp) => page.getByRole("button", { name });

test("a schedule is created from a sentence, and a paused one resumes after its permissions were reviewed", async () => {
  await open(sample(3));
  await visit("catalog/scheduled");
  await button("New schedule").click();
  await page.getByRole("checkbox", { name: "Friday" }).uncheck({ force: true });
  await page.getByRole("textbox", { name: "Time", exact: true }).fill("0730");
  await page.getByRole("textbox", { name: "The task" }).fill("Water the plants");
  await button("Create the schedule").first().click();
  const line = page.getByRole("listitem").filter({ hasText: "Water the plants" });
  expect(await line.innerText()).toContain("Mon, Tue, Wed and Thu at 07:30");
  const toggle = line.getByRole("switch");
  await toggle.click({ force: true });
  await line.getByText("Paused").waitFor();
  await toggle.click({ force: true });
  expect(await page.getByRole("dialog").innerText()).toContain("Only answers");
  await button("Resume").click();
  await line.getByText(/^Next: /).waitFor();
  expect(pageErrors).toEqual([]);
});

test("a briefing that waits for the user is shown with the previous one", async () => {
  const run = { conversationId: "reports", agentId: "ada", scheduleId: "schedule:news", prompt: "", chatPrompt: "" };
  await open({
    ...connected(),
    agents: [{ id: "ada", name: "Ada", accountId: "a", permission: "read-only" }],
    settings: [
      {
        ...{ id: "schedule:news", name: "Today's news", prompt: "News", agentId: "ada", time: "07:00", days: [1] },
        ...{ enabled: true, news: true, newsFeeds: [], conversationId: "reports", lastTaskId: "today" },
      },
    ],
    tasks: [
      {
        ...run,
        id: "yesterday",
        conversationId: "earlier",
        createdAt: 1,
        status: "completed",
        output: "The roses are in bloom.", // not every model returns the requested format
      },
      { ...run, id: "today", createdAt: 2, status: "waiting-approval", output: "" },
    ],
  });
  await visit("catalog/news");
  await page.getByText("The roses are in bloom.").waitFor();
  await page.getByRole("link", { name: "Waiting for you", exact: true }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("the steps of a workflow are reordered by keyboard, and it continues after the user's approval", async () => {
  await open(sample(3));
  await visit("catalog/workflows/workflow%3Aletter/edit");
  await button("Move down").first().press("Enter");
  await button("Save").first().press("Enter");
  await button("Continue").waitFor();
  await button("Apply").waitFor(); // the last step's changes, which the next step would lack otherwise
  await visit("work");
  await page.getByText("Does the letter sound right?").waitFor();
  await page.getByRole("textbox", { name: "A note for the next agent" }).fill("With kind regards");
  await button("Continue").press("Enter");
  await visit("catalog/workflows/workflow%3Aletter");
  await page.getByText("With kind regards").waitFor();
  await page.getByText("Finished").waitFor();
  expect(pageErrors).toEqual([]);
});

test("without agents, one is created and starts a task with two presses", async () => {
  await open(connected());
  await visit("catalog/scheduled/new");
  await button("Hire Otto").press("Enter");
  await page.getByRole("textbox", { name: "The task" }).fill("Water the plants");
  await button("Create the schedule").first().click();
  await page.getByRole("listitem").filter({ hasText: "Water the plants" }).getByText("Otto").waitFor();

  await visit("plan/tasks");
  await page.getByRole("textbox", { name: "What needs to be done?" }).fill("Compare three parcel services");
  await button(/^Who will do it/).press("Enter");
  await page.getByRole("option", { name: "Otto" }).press("Enter");
  await button("Add").press("Enter");
  await page.getByRole("radio", { name: /^Agents'/ }).press("Space");
  await button("Let Otto start").press("Enter");
  await page.getByText("Please do this task from our list.").first().waitFor();
  await page.getByRole("heading", { name: "Compare three parcel services", exact: true }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("with only a local model, work that needs tools is not offered", async () => {
  await open({
    accounts: [{ id: "o", alias: "Ollama", method: "ollama", provider: "ollama", status: "connected", models: ["a"] }],
    agents: [{ id: "ada", name: "Ada", accountId: "o", permission: "read-only" }],
  });
  await visit("plan/plans/ada");
  await page.getByText("Ada has no plans yet.", { exact: true }).waitFor();
  await visit("projects/boards");
  await button("New board").press("Enter");
  await page.getByRole("textbox", { name: "What is it about?" }).fill("Garden");
  await button("Create").press("Enter");
  await page.getByText("Drop something here").waitFor();
  expect(await button("Ask an agent").count()).toBe(0);
  await visit("chat/new/ada");
  await button("With a team").press("Enter");
  await button("Go to accounts").press("Enter");
  await page.getByText("Ollama").first().waitFor();
  expect(pageErrors).toEqual([]);
});

test("an unfinished journal note is kept while the user views another day", async () => {
  await open(sample(40));
  await visit("plan/journal/2026-03-09");
  await page.getByRole("textbox", { name: "Your note" }).fill("Moved house");
  await page.getByRole("button", { name: /10 March/ }).click();
  await page.getByRole("heading", { name: /10 March/ }).waitFor();
  await page.getByRole("button", { name: /\b9 March/ }).click();
  await page.getByText("Moved house").waitFor();
  expect(pageErrors).toEqual([]);
});
