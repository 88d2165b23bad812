import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { pageErrors, open, page, visit } from "./pages";

test("a task is added, completed and restored by keyboard", async () => {
  await open(sample(10));
  await page.getByRole("button", { name: "Tasks" }).waitFor();
  await page.keyboard.press("Control+j");
  const tasks = page.getByRole("list", { name: "Tasks" });
  await page.getByRole("textbox", { name: "What needs to be done?" }).waitFor();
  await page.keyboard.type("Water the roses /tomorrow");
  await page.keyboard.press("Enter");
  const row = tasks.getByRole("listitem").filter({ hasText: "Water the roses" });
  await row.getByText("tomorrow").waitFor();
  await row.getByRole("checkbox").press(" ");
  await row.waitFor({ state: "detached" });
  await page.getByRole("radio", { name: /^Done/ }).press(" ");
  await row.getByRole("checkbox").press("Delete");
  await row.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Restore it" }).press("Enter");
  await row.waitFor();
  expect(pageErrors).toEqual([]);
});

test("changes to a task that were discarded with Escape are saved only if the user restores them", async () => {
  const saved: object[] = [];
  const todo = { id: "t", title: "Water the roses", note: "", owner: "user", status: "open", due: "", result: "" };
  await open(sample(10), {
    todo_action: ({ action, payload }) => (action === "save" ? void saved.push(payload) : [todo]),
  });
  await visit("plan/tasks");
  const dialog = page.getByRole("dialog", { name: "Task" });
  const title = dialog.getByRole("textbox", { name: "What needs to be done?" });
  const openTask = () => page.getByRole("button", { name: /^Water the roses/ }).press("Enter");
  await openTask();
  await title.fill("Water all roses");
  await title.press("Escape");
  await dialog.waitFor({ state: "detached" });
  await openTask();
  expect(await title.inputValue()).toBe("Water the roses");
  await title.press("Escape");
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  expect(await title.inputValue()).toBe("Water all roses");
  await title.press("Enter");
  await expect.poll(() => saved).toEqual([{ id: "t", title: "Water all roses" }]);
  expect(pageErrors).toEqual([]);
});

test("adding a task doesn't move the focus back if the user has continued elsewhere", async () => {
  let written = () => {};
  const slow = new Promise<void>((done) => (written = done));
  await open(sample(10), { todo_action: ({ action }) => (action === "save" ? slow : []) });
  await visit("plan/tasks");
  const field = page.getByRole("textbox", { name: "What needs to be done?" });
  await field.fill("Water the roses");
  await field.press("Enter");
  const done = page.getByRole("radio", { name: /^Done/ });
  await done.focus();
  written();
  await expect.poll(() => field.inputValue()).toBe("");
  expect(await done.evaluate((element) => element === document.activeElement)).toBe(true);
});

test("the next task can be entered while the previous one is being saved", async () => {
  const saved: string[] = [];
  let written = () => {};
  const slow = new Promise<void>((done) => (written = done));
  const save = ({ action, payload }: { action: string; payload: { title: string } }) => {
    if (action !== "save") return [];
    saved.push(payload.title);
    return slow;
  };
  await open(sample(10), { todo_action: save });
  await visit("plan/tasks");
  const field = page.getByRole("textbox", { name: "What needs to be done?" });
  await field.fill("Water the roses");
  await field.press("Enter");
  await field.press("Enter");
  await field.fill("Cut the hedge");
  written();
  await page.locator("form [aria-busy]").waitFor({ state: "detached" });
  expect([saved, await field.inputValue()]).toEqual([["Water the roses"], "Cut the hedge"]);
});

test("an agent's plans are shown above its chat, with their earlier versions", async () => {
  await open(sample(10));
  await visit("chat/chat-0");
  await page.getByRole("button", { name: "Plan", exact: true }).press("Enter");
  await page.getByRole("heading", { name: "Launch of the spring teas" }).waitFor();
  await page.getByRole("button", { name: "Earlier texts" }).press("Enter");
  await page.getByText("28 March").waitFor();
  await page.getByRole("button", { name: "Restore this text" }).press("Enter");
  await page.getByRole("dialog").getByLabel("Edit").waitFor();
  await page.getByText("28 March").waitFor();
  expect(pageErrors).toEqual([]);
});

test("a plan that the user edits or reads stays open while its agent changes it", async () => {
  const plan = (id: string, title: string, text: string) => {
    const versions: object[] = [];
    return { id: `agent-plan:ada:${id}`, agentId: "ada", title, text, updatedAt: 1, updatedBy: "agent", versions };
  };
  const launch = plan("1", "Launch", "On a Saturday");
  const plans = [launch];
  const agentWrites = async (write: () => unknown) => {
    write();
    const detail = { event: "quarn:task-progress", payload: { id: "run", status: "completed" } };
    await page.evaluate((detail) => window.dispatchEvent(new CustomEvent("tavrel-event", { detail })), detail);
  };
  await open({ ...sample(10), plans });
  await visit("plan/plans");
  const text = page.getByRole("textbox", { name: "Text" });
  await page.getByRole("button", { name: "Edit" }).press("Enter");
  await text.fill("On a Sunday");
  const bens = { ...plan("3", "Prices", "Higher"), agentId: "ben" };
  await agentWrites(() => plans.unshift(bens, plan("2", "Offer", "Tins")));
  await page.getByRole("button", { name: /^Offer/ }).waitFor();
  expect(await text.inputValue()).toBe("On a Sunday");
  await agentWrites(() => (launch.text = "On a Saturday, at noon"));
  await page.getByText("The agent has rewritten this plan meanwhile.").waitFor();
  await agentWrites(() => (launch.text = "On a Saturday"));
  await visit("plan/tasks");
  await page.getByRole("textbox", { name: "What needs to be done?" }).waitFor();
  await page.evaluate(() => void dispatchEvent(new Event("tavrel-closing", { cancelable: true })));
  await page.getByRole("dialog").getByRole("button", { name: "Stay" }).press("Enter");
  await text.waitFor();
  expect(await text.inputValue()).toBe("On a Sunday");
  await page.getByRole("button", { name: "Save" }).press("Enter");

  await page.getByRole("button", { name: "Earlier texts" }).press("Enter");
  const now = page.getByRole("region", { name: "Now" });
  await now.getByText("On a Sunday").waitFor();
  await agentWrites(() => {
    launch.versions.unshift({ text: launch.text, at: launch.updatedAt, by: "user" });
    launch.text = "On a Monday";
  });
  await now.getByText("On a Monday").waitFor();
  await page.getByRole("button", { name: "Restore this text" }).press("Enter");
  await now.waitFor({ state: "detached" });
  await page.getByRole("article").getByText("On a Saturday").waitFor();

  await page.getByRole("button", { name: "Remove" }).press("Enter");
  await page.getByRole("button", { name: "Restore it" }).press("Enter");
  await page.getByRole("button", { name: "Earlier texts" }).press("Enter");
  await now.getByText("On a Saturday").waitFor();
  expect(pageErrors).toEqual([]);
});

test("the correct step of a plan is marked as done, also among steps with the same text", async () => {
  const text = "- [ ] Hall\n\n- [ ] **Band**\n\n~~~\n- [ ] Cards\n~~~\n\n1. [ ] Cards\n2. [ ] Hall";
  const plan = { id: "agent-plan:ada:1", agentId: "ada", title: "Launch", text, updatedAt: 1, versions: [] };
  const ticked: unknown[] = [];
  await open(sample(10), {
    plan_action: ({ action, payload: { step, at } }) => {
      if (action !== "tick") return [plan];
      ticked.push([step, at]);
      return plan;
    },
  });
  await visit("plan/plans/ada");
  const steps = page.getByRole("article").getByRole("checkbox");
  await steps.first().waitFor();
  for (let place = 0; place < 4; place++) {
    await steps.nth(place).press(" ");
    await expect.poll(() => ticked.length).toBe(place + 1);
  }
  expect(ticked).toEqual([
    ["Hall", 0],
    ["Band", 0],
    ["Cards", 0],
    ["Hall", 1],
  ]);
  expect(pageErrors).toEqual([]);
});

test("the plans of a removed agent can still be read", async () => {
  const plan = {
    id: "agent-plan:eve:1",
    agentId: "eve",
    title: "Launch",
    text: "On a Sunday",
    updatedAt: 1,
    versions: [],
  };
  await open({ ...sample(10), plans: [plan] });
  await visit("plan/plans");
  await page.getByRole("button", { name: /^A removed agent/ }).press("Enter");
  await page.getByText("On a Sunday").waitFor();
  await page.getByRole("button", { name: "Remove", exact: true }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).press("Enter");
  await page.getByRole("button", { name: /^A removed agent/ }).waitFor({ state: "detached" });
  expect(pageErrors).toEqual([]);
});

test("a chat shows asked colleagues, the author of an answer, and proposals for approval", async () => {
  const cards: unknown[] = [];
  await open(sample(10), { project_card_action: (args) => void cards.push(args) });
  await visit("chat/chat-0");
  const answer = page.getByRole("article", { name: "From Ben" });
  await answer.getByText("21 % for tins").waitFor();
  expect(await answer.getByText("Agent Ben answered").count()).toBe(0);
  const questions = page.getByRole("list", { name: "Questions to other agents" });
  await questions.getByText("Ben has answered.").waitFor();
  await questions.getByText("Cleo is waiting for your approval").waitFor();
  await page.getByRole("button", { name: "Let it learn this" }).press("Enter");
  await page.getByRole("button", { name: "Let it learn this" }).waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Replace it" }).press("Enter");
  await expect.poll(() => cards).toEqual([{ action: "accept", payload: { id: "project-card-proposal:1" } }]);
  expect(pageErrors).toEqual([]);
});

test("instructions for chats without a project can be read and removed", async () => {
  let card = { now: "Paying the invoice" };
  await open(sample(10), {
    project_card_action: ({ action, payload }) => {
      if (action === "save") card = { ...card, ...payload.sections };
      return { card, proposals: [] };
    },
  });
  await visit("projects/all");
  const now = page.getByRole("textbox", { name: "What is going on now" });
  await expect.poll(() => now.inputValue()).toBe("Paying the invoice");
  await now.fill("");
  await page.getByRole("button", { name: "Save", exact: true }).press("Enter");
  await now.waitFor({ state: "detached" });
  expect(pageErrors).toEqual([]);
});

test("a calendar is connected after a preview, and its events are in the agenda", async () => {
  await open({ ...sample(10), settings: [] });
  await visit("plan/calendar");
  await page.getByRole("button", { name: "Connect a calendar" }).press("Enter");
  await page.getByRole("textbox", { name: "Its private address" }).fill("https://calendar.example/family.ics");
  await page.keyboard.press("Enter");
  await page.getByText("Walk with Hana and the children").waitFor();
  await page.getByRole("textbox", { name: "What do you call it?" }).fill("Family");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Disconnect Family" }).waitFor();
  await page.getByRole("button", { name: "The days ahead" }).press("Enter");
  await page.getByRole("heading", { name: "Today" }).waitFor();
  await page.getByText("Špilberk, lower gate").waitFor();
  expect(pageErrors).toEqual([]);
});

test("an idea is added, edited, completed, reopened and discussed with an agent", async () => {
  await open(sample(10));
  await visit("plan/ideas");
  await page.getByRole("textbox", { name: "What came to your mind?" }).waitFor();
  await page.keyboard.type("A shelf");
  await visit("plan");
  await page.getByRole("textbox", { name: "What needs to be done?" }).waitFor();
  await visit("plan/ideas");
  await page.getByRole("textbox", { name: "What came to your mind?" }).waitFor();
  await page.keyboard.press("End");
  await page.keyboard.type(" for tins");
  await page.keyboard.press("Enter");
  const ideas = page.getByRole("list", { name: "Ideas" });
  await ideas.getByText("A shelf for tins").click();
  await page.keyboard.type(", by the door");
  await page.getByRole("link", { name: /^Plan \d/ }).click();
  await visit("plan/ideas");
  const row = ideas.getByRole("listitem").filter({ hasText: "A shelf for tins, by the door" });
  await row.getByRole("checkbox", { checked: false }).press(" ");
  await row.getByRole("checkbox", { checked: true }).press("Delete");
  await row.waitFor({ state: "detached" });
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  await row.getByRole("checkbox", { checked: true }).waitFor();
  await row.getByRole("button", { name: "Talk it over with an agent" }).press("Enter");
  await page.getByText("A shelf for tins, by the door").waitFor();
  expect(await page.evaluate(() => location.hash)).toBe("#/chat/new");
  expect(pageErrors).toEqual([]);
});

test("a failed change of an idea is reported after leaving the page, and its text is kept", async () => {
  await open(sample(10), {
    ideas_action: ({ action }) => {
      if (action === "edit") throw new Error("Ideas could not be loaded");
      return { status: "local", tasks: [{ id: "shelf", title: "A shelf", done: false }] };
    },
  });
  await visit("plan/ideas");
  const idea = page.getByRole("list", { name: "Ideas" }).getByText("A shelf");
  await idea.click();
  await page.keyboard.type(" for tins");
  await visit("boards");
  await page.getByText("Ideas could not be loaded").waitFor();
  await visit("plan/ideas");
  await idea.click();
  expect(await page.getByRole("textbox", { name: "Idea", exact: true }).inputValue()).toBe("A shelf for tins");
});

test("the Reception shows the selected facts about the day, and each can be turned off", async () => {
  await open(sample(10));
  const choose = async (name: string) => {
    await page.getByRole("button", { name: "What is shown here" }).press("Enter");
    await page.locator("[role^=menuitem]", { hasText: name }).press("Enter");
  };
  await page.getByRole("heading", { name: "What do you need?" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("Coins and shares");
  await page.keyboard.press("Enter");
  const dialog = page.getByRole("dialog", { name: "Coins and shares" });
  for (const query of ["Bitc", "aapl"]) {
    await dialog.getByRole("button", { name: "Add a coin or a share" }).press("Enter");
    await page.keyboard.type(query);
    await page.keyboard.press("Enter");
  }
  await dialog.getByRole("button", { name: "Save" }).press("Enter");
  const line = page.locator("main footer");
  await line.getByText("Bitcoin $98,240 +1.2%").waitFor();
  await line.getByText("AAPL $243.10 -0.4%").waitFor();
  await choose("Country of the name day…");
  await page.getByRole("button", { name: "Country" }).press("Enter");
  await page.keyboard.type("Czech");
  await page.keyboard.press("Enter");
  await line.getByText("Name day: Čestmír").waitFor();
  await choose("Prices");
  await line.getByText("Bitcoin").waitFor({ state: "detached" });
  await choose("Prices");
  await line.getByText("Bitcoin $98,240").waitFor();
  expect(pageErrors).toEqual([]);
});
