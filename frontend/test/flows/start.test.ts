import { expect, test } from "vitest";
import { sample } from "../../dev/sample";
import { connected, pageErrors, open, page, timeout, visit } from "./pages";

test("a new user gets the first answer in two steps by keyboard", async () => {
  await open();
  await page.getByRole("button", { name: "Connect Claude" }).first().press("Enter");
  const question = page.getByRole("textbox", { name: "Your question" });
  await question.waitFor();
  await page.keyboard.type("How do I pay in instalments?");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Ask something else" }).waitFor();
  expect(await page.getByRole("table").innerText()).toContain("January");
  expect(await page.locator("pre").innerText()).toContain("def rest");
  expect(pageErrors).toEqual([]);
});

test("a sign-in asks again after an incomplete code", async () => {
  let signIn = { status: "waiting", method: "claude-code", url: "https://claude.ai/oauth/authorize", error: "" };
  let isBusy = true; // because its figures are being refreshed
  await open(
    {},
    {
      login_action: ({ action, code }) => {
        if (isBusy) {
          isBusy = false;
          throw new Error("This account is busy; wait for its current check or sign-in to finish");
        }
        if (action === "code")
          signIn = { ...signIn, ...(code === "whole" ? { status: "done" } : { error: "That is half of it" }) };
        return signIn;
      },
      check_account: (_, { records }) =>
        Object.assign(records.accounts![0], { status: signIn.status === "done" ? "connected" : "not-configured" }),
    },
  );
  await page.getByRole("button", { name: "Connect Claude" }).first().press("Enter");
  const code = page.getByRole("textbox", { name: "Code from the page" });
  await code.fill("half");
  await code.press("Enter");
  await page.getByRole("alert").getByText("That is half of it").waitFor();
  await code.fill("whole");
  await code.press("Enter");
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  expect(pageErrors).toEqual([]);
});

test("a sign-in that was completed elsewhere is recognized after a failed one", async () => {
  let starts = 0;
  let isSignedIn = false;
  await open(
    {},
    {
      login_action: ({ action }) => {
        if (action === "start") starts++;
        return { status: "failed", error: "The service is away" };
      },
      check_account: (_, { records }) =>
        Object.assign(records.accounts![0], { status: isSignedIn ? "connected" : "not-configured" }),
    },
  );
  await page.getByRole("button", { name: "Connect Claude" }).first().press("Enter");
  await page.getByRole("alert").getByText("The service is away").waitFor();
  isSignedIn = true;
  await page.getByRole("button", { name: "Try again" }).press("Enter");
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  expect([starts, pageErrors]).toEqual([1, []]);
});

test("the palette leads to the settings, where language and colours change at once and stay", async () => {
  await open(connected());
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("sett");
  await page.keyboard.press("Enter");
  await page.getByRole("radio", { name: "Ocean" }).check({ force: true });
  await page.getByRole("link", { name: "Language and pages" }).click();
  await page.getByRole("button", { name: "Language English" }).press("ArrowDown");
  await page.getByRole("option", { name: "Deutsch" }).press("Enter");
  await page.getByRole("heading", { name: "Sprache und Seiten" }).waitFor();
  await page.reload();
  await page.getByRole("heading", { name: "Sprache und Seiten" }).waitFor();
  expect(await page.locator("html").getAttribute("data-theme")).toBe("ocean");
  expect(pageErrors).toEqual([]);
});

test("a workspace that does not open is repaired from the first page", async () => {
  const asked: string[] = [];
  await open(undefined, {
    startup_database_status: () => ({
      error: "The workspace failed its startup integrity check; original data was not reset",
      recoverable: true,
      locked: false,
      redirected: null,
    }),
    db_health: ({ action, salvage }) => {
      asked.push(salvage ? "salvage" : action);
      if (action === "examine") return { cause: "damaged", repair: true, copies: 1 };
      if (salvage) return { missing: 1, fromBackup: 2 };
      if (action === "repair")
        throw new Error("Cannot fully read tasks; automatic repair stopped to avoid losing records");
    },
  });
  await page.getByRole("button", { name: "Repair" }).click();
  await page.getByRole("alert").getByText("Some records can't be read.").waitFor();
  await page.getByRole("button", { name: "Rescue everything readable" }).click();
  await page.getByText("1 record couldn't be read anywhere").waitFor();
  await page.getByRole("button", { name: "Restart with the repaired copy" }).click();
  await expect.poll(() => asked, { timeout }).toEqual(["examine", "repair", "salvage", "restart"]);
  expect(pageErrors).toEqual([]);
});

async function openLocked() {
  let locked = true;
  await open(connected(), {
    app_lock: ({ action }) => {
      if (action === "unlock") locked = false;
      return { enabled: true, idleMinutes: 15, locked, available: "available" };
    },
  });
}

test("after unlocking, the message field has the focus", async () => {
  await openLocked();
  const question = page.locator("main textarea");
  await question.waitFor({ state: "attached" });
  await page.getByRole("button", { name: "Unlock" }).press("Enter");
  await question.waitFor();
  await page.keyboard.type("Hello");
  expect([await question.inputValue(), pageErrors]).toEqual(["Hello", []]);
});

test("a locked window shows nothing until the user is authenticated", async () => {
  await openLocked();
  const question = page.getByRole("textbox", { name: "Your question" });
  await page.getByRole("heading", { name: "Tavrel is locked" }).waitFor();
  await page.keyboard.press("Escape");
  expect(await question.isVisible()).toBe(false);
  // Something that was started before can open a dialog while the window is locked.
  await page.evaluate(() => document.querySelector<HTMLElement>("header button[class*=find]")!.click());
  await page.locator("dialog[aria-label=Commands]").waitFor({ state: "attached" });
  await page.getByRole("button", { name: "Unlock" }).click();
  await page.getByRole("combobox", { name: "Search or do something" }).press("Escape");
  await question.waitFor();
  expect(pageErrors).toEqual([]);
});

test("the reason for a rejected setting is shown until it is accepted", async () => {
  let tries = 0;
  await open(connected(), {
    app_lock: ({ action }) => {
      if (action === "set" && ++tries === 1) throw new Error("The check did not confirm it; the lock stays off");
      return { enabled: tries > 1, idleMinutes: 15, locked: false, available: "available" };
    },
  });
  await visit("settings/lock");
  const refusal = page.getByText("That did not confirm it is you");
  await page.getByRole("switch", { name: "Lock the window" }).press(" ");
  await refusal.waitFor();
  await page.getByRole("switch", { name: "Lock the window" }).press(" ");
  await refusal.waitFor({ state: "detached" });
  expect(pageErrors).toEqual([]);
});

test("an unsent question is still there after a restart", async () => {
  await open(connected());
  const question = page.getByRole("textbox", { name: "Your question" });
  await question.fill("Not sent yet");
  await page.reload();
  await expect.poll(() => question.inputValue(), { timeout }).toBe("Not sent yet");
});

test("a failed question stays where it was written, with the reason beside it", async () => {
  await open(connected(), {
    create_run: () => {
      throw new Error("Check and connect this account before sending");
    },
  });
  const question = page.getByRole("textbox", { name: "Your question" });
  await question.fill("Important words");
  await question.press("Enter");
  await page.getByRole("alert").getByText("not connected").waitFor();
  expect(await question.inputValue()).toBe("Important words");
});

test("a failed question is retried with one press", async () => {
  await open(connected(), {
    create_run: ({ conversationId, prompt }, { tasks }) => {
      const outcome =
        tasks.length === 0 ? { status: "failed", error: "Overloaded" } : { status: "completed", output: "Rain" };
      tasks.push({ id: `run-${tasks.length}`, conversationId, prompt, createdAt: tasks.length, ...outcome });
      return tasks.at(-1);
    },
  });
  await page.getByRole("textbox", { name: "Your question" }).fill("What is the weather like?");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Try again" }).press("Enter");
  await page.getByText("Rain", { exact: true }).waitFor();
});

test("a question that fails because of the account explains why, and leads to connecting it", async () => {
  await open(connected(), {
    create_run: ({ conversationId, prompt }, { records, tasks }) => {
      records.accounts![0].status = "expired";
      tasks.push({ id: "run", conversationId, prompt, status: "failed", error: "The sign-in is over", createdAt: 1 });
      return tasks[0];
    },
  });
  await page.getByRole("textbox", { name: "Your question" }).fill("What is the weather like?");
  await page.keyboard.press("Enter");
  await page.getByRole("alert").getByText("The sign-in is over").waitFor();
  await page.getByRole("button", { name: "Ask something else" }).press("Enter");
  await page.getByRole("button", { name: "Connect Claude" }).waitFor();
});

test("an answer that needs tools is replaced by that of the run with tools", async () => {
  await open(connected(), {
    create_run: ({ conversationId, prompt }, { tasks }) => {
      const task = { conversationId, prompt, status: "completed", createdAt: 1 };
      tasks.push({ ...task, id: "quick", output: "I look it up.\n[[tavrel:tools]]" });
      tasks.push({ ...task, id: "again", output: "Rain until noon" });
      return tasks[0];
    },
  });
  await page.getByRole("textbox", { name: "Your question" }).fill("What is the weather like?");
  await page.keyboard.press("Enter");
  await page.getByText("Rain until noon").waitFor();
});

test("deleting the chat of the last question resets the reception", async () => {
  let runs: unknown[] = [];
  await open(connected(), {
    create_run: ({ conversationId, prompt }, { tasks }) => {
      runs = tasks;
      tasks.push({ id: "run", conversationId, prompt, status: "completed", output: "Rain until noon", createdAt: 1 });
      return { ...tasks[0], status: "queued" };
    },
  });
  const question = page.getByRole("textbox", { name: "Your question" });
  await question.fill("What is the weather like?");
  await question.press("Enter");
  await page.getByText("Rain until noon").waitFor();
  runs.length = 0;
  await page.evaluate(() =>
    window.dispatchEvent(new CustomEvent("tavrel-event", { detail: { event: "quarn:schedules-fired" } })),
  );
  await question.waitFor();
});

test("a chat without a name has the same title in the reception and in the chat", async () => {
  const run = { conversationId: "bread", status: "cancelled", createdAt: 1 };
  await open({
    ...connected(),
    conversations: [{ id: "bread", type: "native", title: "New conversation", organization: {}, updatedAt: 2 }],
    tasks: [
      { ...run, id: "one", prompt: "The history of bread" },
      { ...run, id: "two", prompt: "Continue where you left off." },
    ],
  });
  await page.getByRole("button", { name: "The history of bread" }).press("Enter");
  await page.getByRole("heading", { name: "The history of bread" }).waitFor();
});

test("clicking a notification opens its chat", async () => {
  await open(sample(3), { notification_target: () => ({ conversationId: "chat-1" }) });
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByRole("heading", { name: "A letter to the landlord about the heating" }).waitFor();
});

test("the dock has the selected pages, and others open from its menu, by former addresses and by number keys", async () => {
  await open(connected());
  const dock = page.getByRole("navigation", { name: "Pages" });
  await visit("settings/general");
  await page.getByRole("switch", { name: "Projects in the dock" }).press("Space");
  await dock.getByRole("link", { name: "Projects" }).waitFor({ state: "detached" });
  await page.reload();
  await dock.getByRole("button", { name: "More pages" }).press("Enter");
  await page.getByRole("menuitem", { name: "Projects" }).press("Enter");
  await page.getByRole("heading", { name: "No project yet" }).waitFor();

  await visit("accounts");
  await page.getByRole("heading", { name: "Accounts & Providers" }).waitFor();
  await page.keyboard.press("Control+1");
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  await page.keyboard.press("Control+4");
  await page.getByRole("heading", { name: "Tasks" }).waitFor();
  expect(pageErrors).toEqual([]);
});
