import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { connected, pageErrors, open, page, visit } from "./pages";

const lastAnswer = () => page.getByRole("article", { name: /^Answer/ }).last();

test("a run is started, approved and undone by keyboard", async () => {
  const records = sample(3);
  const inCopy = records.tasks!.find(({ pendingMerge }) => pendingMerge);
  Object.assign(inCopy!, { agentId: "cleo", projectId: undefined, finishedAt: Date.now() });
  await open(records);
  await visit("chat/new/ben");
  await page.getByRole("textbox", { name: "Write to Ben" }).waitFor();
  const model = page.getByRole("button", { name: /^Model/ });
  const choose = async (name: RegExp) => {
    await model.press("Enter");
    await page.getByRole("option", { name }).press("Enter");
  };
  await choose(/gpt-5.2/);
  const unasked = page.getByText("but not with ChatGPT: there it changes files", { exact: false });
  await unasked.waitFor();
  await choose(/^Default for Ben|^Automatic/);
  await unasked.waitFor({ state: "detached" });
  await page.getByRole("textbox", { name: "Write to Ben" }).focus();
  await page.keyboard.type("Change the tax to 21 %");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Let it start" }).press("Enter");
  await page.getByRole("code").filter({ hasText: "npm test -- prices" }).waitFor();
  await page.getByRole("button", { name: "Allow once" }).press("Enter");
  await page.getByRole("button", { name: "Review" }).press("Enter");
  await page.getByText("const tax = 0.21;").waitFor();
  expect(await lastAnswer().getByRole("table").first().innerText()).toContain("January");
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  await page.getByRole("dialog").getByText("src/prices.ts · Eva").waitFor(); // Cleo's change never reached the folder
  await page.getByRole("dialog").getByRole("button", { name: "Undo" }).press("Enter");
  await page.getByRole("main").getByText("3 files are back to how they were before.").waitFor();
  expect(await page.getByRole("list", { name: "Chats" }).innerText()).toContain("Change the tax to 21 %");
  expect(pageErrors).toEqual([]);
});

/** Waits until no button ignores clicks anymore. */
const rests = () => expect.poll(() => page.locator("[data-unsettled]").count()).toBe(0);

/** Records with one finished run, whose changes are still in a copy. */
function withCopy() {
  const records = sample(3);
  const run = records.tasks!.find(({ pendingMerge }) => pendingMerge)!;
  const lines = Array.from({ length: 60 }, (_, at) => `+const row${at} = ${at};\n`).join("");
  const now = Math.floor(Date.now() / 1000);
  const diff = `diff --git a/src/prices.ts b/src/prices.ts\n@@ -0,0 +1,60 @@\n${lines}`;
  records.tasks = [{ ...run, checkpoint: "before", createdAt: now - 60, finishedAt: now, diff }];
  return records;
}

test("changes in a separate copy can be applied, also right after scrolling", async () => {
  const records = withCopy();
  const run = records.tasks![0];
  const applied: string[] = [];
  await open(records, {
    merge_run: ({ id }) => {
      applied.push(id);
      return { ...run, pendingMerge: false, merged: true };
    },
  });
  await visit(`chat/${run.conversationId}`);
  const apply = page.getByRole("button", { name: "Apply" });
  await apply.waitFor();
  await rests();
  await page.getByRole("button", { name: "Review" }).click();
  await page.getByText("const row5 = 5;").waitFor();
  await page.locator("[data-unsettled]").first().waitFor();
  await rests();
  const { x, y } = (await apply.boundingBox())!;
  await page.mouse.move(x + 10, y + 100);
  await page.mouse.wheel(0, -50);
  await expect.poll(async () => (await apply.boundingBox())!.y).toBe(y + 50);
  await page.mouse.click(x + 10, y + 60);
  await expect.poll(() => applied).toEqual([run.id]);
  expect(pageErrors).toEqual([]);
});

test("the second click of a double click doesn't undo the first one", async () => {
  const records = withCopy();
  const done: string[] = [];
  const change = (what: string, run: object, more: object) => (done.push(what), Object.assign(run, more));
  await open(records, {
    merge_run: (_, { tasks }) => change("apply", tasks[0], { pendingMerge: false, merged: true }),
    revert_run: ({ undo }, { tasks }) => change(undo ? "bring back" : "undo", tasks[0], { reverted: !undo }),
  });
  await visit(`chat/${records.tasks![0].conversationId}`);
  const button = (name: string) => page.getByRole("button", { name });
  const clickAtOnce = async (name: string) => {
    await button(name).waitFor();
    const { x, y } = (await button(name).boundingBox())!;
    await page.mouse.click(x + 5, y + 5);
    await rests();
  };
  await button("Apply").waitFor();
  await rests();
  await button("Apply").click();
  await clickAtOnce("Undo");
  await button("Undo").click();
  await page.getByRole("dialog").getByRole("button", { name: "Undo" }).click();
  await clickAtOnce("Bring them back");
  expect(done).toEqual(["apply", "undo"]);
  expect(pageErrors).toEqual([]);
});

test("changes can be undone even if they could not be listed", async () => {
  const records = withCopy();
  const run = records.tasks![0];
  const changesError = "Restore point failed: git error";
  Object.assign(run, { isolated: false, pendingMerge: false, changes: [], diff: "", changesError });
  const undone: string[] = [];
  await open(records, {
    revert_run: ({ id }) => {
      undone.push(id);
      return { ...run, reverted: true };
    },
  });
  await visit(`chat/${run.conversationId}`);
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Undo" }).press("Enter");
  await page.getByRole("button", { name: "Bring them back" }).waitFor();
  expect(undone).toEqual([run.id]);
  expect(pageErrors).toEqual([]);
});

test("messages to a working agent are delivered, and a stopped answer keeps its text", async () => {
  await open(sample(3));
  await visit("chat/new/cleo");
  const field = page.getByRole("textbox", { name: /Cleo/ });
  await field.fill("A long answer, please");
  await field.press("Enter");
  await lastAnswer().getByText("Three steps").first().waitFor();
  await field.fill("In Czech");
  await field.press("Enter");
  await page.getByText("added while the agent worked").waitFor();
  await page.getByRole("button", { name: "Stop" }).last().click();
  await page.getByRole("main").getByText("You stopped this answer.").waitFor();
  expect(await lastAnswer().innerText()).toContain("Three steps");
  await page.getByRole("button", { name: "Continue" }).click();
  await page.getByText("Continue where you left off.").waitFor();
  expect(pageErrors).toEqual([]);
});

test("closing the window asks for confirmation only while an agent is working", async () => {
  await open(sample(3));
  const mayClose = () => page.evaluate(() => window.dispatchEvent(new Event("tavrel-closing", { cancelable: true })));
  await visit("chat/new/cleo");
  const field = page.getByRole("textbox", { name: /Cleo/ });
  await field.waitFor();
  expect(await mayClose()).toBe(true);
  await field.fill("A long answer, please");
  await field.press("Enter");
  await lastAnswer().getByText("Three steps").first().waitFor();
  expect(await mayClose()).toBe(false);
  await page.getByRole("dialog").getByRole("button", { name: "Stay" }).press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Stop" }).last().click();
  await page.getByRole("main").getByText("You stopped this answer.").waitFor();
  expect(await mayClose()).toBe(true);
  expect(pageErrors).toEqual([]);
});

test("closing the window with unsaved changes asks for confirmation, and leads back to the form", async () => {
  await open(sample(3));
  const mayClose = () => page.evaluate(() => window.dispatchEvent(new Event("tavrel-closing", { cancelable: true })));
  await visit("agents/new");
  const name = page.getByRole("textbox", { name: "Name" });
  await name.waitFor();
  expect(await mayClose()).toBe(true);
  await name.fill("Nora");
  await visit("plan");
  await page.getByRole("heading", { name: "Tasks" }).waitFor();
  expect(await mayClose()).toBe(false);
  await page.getByRole("dialog").getByRole("button", { name: "Stay" }).press("Enter");
  expect(await name.inputValue()).toBe("Nora");
  await page.getByRole("button", { name: "Cancel" }).first().press("Enter");
  await name.waitFor({ state: "detached" });
  expect(await mayClose()).toBe(true);
  expect(pageErrors).toEqual([]);
});

test("closing the window asks about unsaved contacts, cards and dialogs", async () => {
  const records = sample(3);
  await open(records);
  const mayClose = () => page.evaluate(() => window.dispatchEvent(new Event("tavrel-closing", { cancelable: true })));
  const asksFirst = async () => {
    if (await mayClose()) return false;
    await page
      .getByRole("dialog", { name: "Changes aren't saved yet" })
      .getByRole("button", { name: "Stay" })
      .press("Enter");
    return true;
  };
  const stay = async () => expect(await asksFirst()).toBe(true);
  const field = (name: string) => page.getByRole("textbox", { name, exact: true });
  await visit("contacts/new");
  await field("Full name").fill("Nora");
  await stay();
  await field("Full name").fill("");
  expect(await mayClose()).toBe(true);

  await visit("projects/boards/vision-board%3Agarden");
  const goal = page.getByRole("list", { name: "Cards" }).getByRole("button", { name: /^Open the garden/ });
  await goal.press("Enter");
  await field("Next step").fill("Call the mayor");
  await stay();
  expect(await field("Next step").inputValue()).toBe("Call the mayor");
  await page.keyboard.press("Escape"); // saves it
  await field("Next step").waitFor({ state: "detached" });
  expect(await mayClose()).toBe(true);

  await goal.press("Enter");
  await field("Next step").fill("Write to the mayor");
  const garden = records.boards!.find(({ id }) => id === "vision-board:garden");
  garden.cards = garden.cards.filter(({ title }: { title?: string }) => !title?.startsWith("Open the garden"));
  const detail = { event: "quarn:vision-changed", payload: {} };
  await page.evaluate((detail) => window.dispatchEvent(new CustomEvent("tavrel-event", { detail })), detail);
  await field("Next step").waitFor({ state: "detached" });
  await expect.poll(asksFirst).toBe(false); // the unsaved changes are gone with the card

  await page.getByRole("button", { name: "More", exact: true }).press("Enter");
  await page.getByRole("menuitem", { name: "Name and style" }).press("Enter");
  await field("Name").fill("Orchard");
  await stay();
  expect(await field("Name").inputValue()).toBe("Orchard");
  await page.keyboard.press("Escape");
  await field("Name").waitFor({ state: "detached" });
  expect(await mayClose()).toBe(true);
  expect(pageErrors).toEqual([]);
});

test("a double click on one confirmation doesn't answer the next one", async () => {
  await open(sample(3));
  await page.evaluate(() => {
    addEventListener("beforeunload", () => (document.body.dataset.closed = "yes"));
    location.hash = "#/chat/new/cleo";
  });
  const field = page.getByRole("textbox", { name: /Cleo/ });
  await field.fill("A long answer, please");
  await field.press("Enter");
  await lastAnswer().getByText("Three steps").first().waitFor();
  await visit("agents/new");
  await page.getByRole("textbox", { name: "Name" }).fill("Nora");
  await page.evaluate(() => void dispatchEvent(new Event("tavrel-closing", { cancelable: true })));
  await page.getByRole("button", { name: "Stop them and close" }).dblclick();
  await page.getByRole("dialog", { name: "Changes aren't saved yet" }).waitFor();
  expect(await page.locator("body[data-closed]").count()).toBe(0);
  expect(pageErrors).toEqual([]);
});

test("a new approval question ignores clicks that were meant for the previous one or come while it moves", async () => {
  const answered: string[] = [];
  const ask = (id: string) => ({ id, tool: "Bash", input: JSON.stringify({ command: `rm ${id}` }), at: 0 });
  const records = sample(3);
  records.tasks = [{ ...records.tasks![1], id: "r", conversationId: "chat-1", status: "running", pendingMerge: false }];
  await open(records, {
    tool_requests: () => ["one", "two"].filter((id) => !answered.includes(id)).map(ask),
    answer_tool_request: ({ request }) => void answered.push(request),
  });
  await visit("chat/chat-1");
  const allow = page.getByRole("button", { name: "Allow once" });
  await allow.waitFor();
  await page.evaluate(() => {
    const press = (detail: number) =>
      document
        .querySelector("[data-asking] footer button")!
        .dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, detail }));
    new MutationObserver((_, watch) => {
      if (!document.querySelector("[data-asking]")?.textContent.includes("rm two")) return;
      watch.disconnect();
      press(0); // a key press and a second click that were meant for the first question
      press(1);
    }).observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  await allow.click();
  await page.getByRole("code").filter({ hasText: "rm two" }).waitFor();
  await allow.click({ trial: true });
  await page.keyboard.press("Space"); // to scroll
  await page.mouse.wheel(0, -10);
  await page.evaluate(async () => {
    const card = document.querySelector<HTMLElement>("[data-asking]")!;
    for (let step = 1; step < 10; step++) {
      card.style.translate = `0 ${-20 * step}px`;
      await new Promise((go) => setTimeout(go, 100));
    }
    card
      .querySelector(":scope > footer button")!
      .dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true, detail: 1 }));
  });
  await page.waitForLoadState("networkidle");
  expect(answered).toEqual(["one"]);
  await page.locator("[data-unsettled]").waitFor({ state: "detached" });
  await allow.click();
  await expect.poll(() => answered).toEqual(["one", "two"]);
});

test("a new agent has a face, and another one and a project are selected by keyboard", async () => {
  const records: Record<string, object[]> = { ...connected(), projects: [{ id: "shop", name: "Tea shop" }] };
  await open(records);
  await visit("agents/new");
  await page.getByRole("textbox", { name: "Name", exact: true }).fill("Rosa");
  const portrait = page.getByRole("button", { name: "Choose a face" });
  await portrait.press("Enter");
  await page.keyboard.press("Home");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await page.getByRole("group", { name: "Projects" }).getByRole("button", { name: "Add" }).press("Enter");
  await page.getByRole("menuitem", { name: "Tea shop" }).press("Enter");
  await page.getByRole("button", { name: "Create the agent" }).first().press("Enter");
  await page.getByText("Rosa is ready").waitFor();
  expect(records.agents).toMatchObject([{ name: "Rosa", avatar: "v3-08-mochi", projects: ["shop"] }]);
  expect(pageErrors).toEqual([]);
});

test("the skills page, opened from an agent, preselects this agent", async () => {
  await open(sample(3));
  await visit("agents/cleo");
  await page.getByRole("button", { name: "Find skills" }).press("Enter");
  await page.getByRole("button", { name: "View the first one" }).press("Enter");
  await page.getByRole("button", { name: "Give it to Cleo" }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("a run that waits for a folder names the agent that is using it", async () => {
  const records = sample(3);
  const work = { ...records.tasks![1], pendingMerge: false, executionMode: "work", workingFolderCanonical: "/shop" };
  records.tasks = [
    { ...work, id: "r", agentId: "ben", status: "running" },
    { ...work, id: "q", agentId: "cleo", status: "queued" },
  ];
  await open(records);
  await visit("work");
  await page.getByText("Waiting for Ben to finish in the same folder…").waitFor();
  expect(pageErrors).toEqual([]);
});

test("the office shows the agents' current runs with links to them", async () => {
  const records = sample(3);
  records.tasks = [
    { ...records.tasks![1], id: "r", agentId: "ben", status: "running", pendingMerge: false, chatPrompt: "Tax" },
  ];
  await open(records);
  await visit("agents/office");
  const office = page.getByRole("list", { name: "Office" });
  await office.getByRole("link", { name: "Ben Tax" }).waitFor();
  await office.getByRole("link", { name: "Cleo" }).press("Enter");
  await page.getByRole("textbox", { name: "Write to Cleo" }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("an agent that becomes the team's lead is no longer a member", async () => {
  const teams: { leadAgentId: string; workerAgentIds: string[] }[] = [];
  await open(sample(3), {
    team_action: ({ payload }) => {
      teams.push(payload);
      throw new Error("No preview");
    },
  });
  await visit("chat/new/ada");
  await page.getByRole("button", { name: "With a team" }).press("Enter");
  for (const name of ["Ben", "Cleo"]) await page.getByRole("checkbox", { name }).press(" ");
  await page.getByRole("radio", { name: /^Ben/ }).press(" ");
  const field = page.getByRole("textbox", { name: "Write to Ben" });
  await field.fill("Count the cups");
  await field.press("Enter");
  await expect.poll(() => teams).toMatchObject([{ leadAgentId: "ben", workerAgentIds: ["cleo"] }]);
});
