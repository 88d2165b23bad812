// @vitest-environment node
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import axe from "axe-core";
import { type Browser, type Page, chromium } from "playwright-core";
import { type Plugin, type PreviewServer, build, preview } from "vite";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { sample } from "../dev/sample";
import { standIn } from "../dev/standIn";

// The policy under which the program serves its pages; only the way to the back end differs in an ordinary browser.
const policy =
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data:; font-src 'self'; connect-src 'self'; object-src 'none'; base-uri 'none'; frame-src 'none'; form-action 'none'";

const underPolicy: Plugin = {
  name: "under-policy",
  configurePreviewServer: ({ middlewares }) => {
    middlewares.use((_, response, next) => {
      response.setHeader("Content-Security-Policy", policy);
      next();
    });
  },
};

const outDir = mkdtempSync(join(tmpdir(), "tavrel-pages-"));
const patience = 30_000;
let browser: Browser;
let server: PreviewServer;
let page: Page;
let faults: string[];

beforeAll(async () => {
  await build({ logLevel: "error", build: { outDir, emptyOutDir: true } });
  browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
});

afterEach(async () => {
  await page?.context().close();
  await server?.close();
});

afterAll(async () => {
  await browser?.close();
  rmSync(outDir, { recursive: true, force: true });
});

async function open(records = {}, special: Parameters<typeof standIn>[1] = {}) {
  server = await preview({
    logLevel: "error",
    build: { outDir },
    preview: { host: "127.0.0.1", port: 0 },
    plugins: [underPolicy, standIn(records, special)],
  });
  page = await browser.newPage({ viewport: { width: 800, height: 600 }, locale: "en-GB" });
  page.setDefaultTimeout(patience);
  faults = [];
  page.on("pageerror", (fault) => faults.push(fault.message));
  page.on("console", (message) => message.type() === "error" && faults.push(message.text()));
  await page.goto(server.resolvedUrls!.local[0]!);
}

const connected = () => ({
  accounts: [{ id: "a", alias: "Claude", method: "claude-code", provider: "anthropic", status: "connected" }],
});

test("the first answer is two steps away, by keyboard alone", async () => {
  await open();
  await page.getByRole("button", { name: "Connect", exact: true }).first().press("Enter");
  const question = page.getByRole("textbox", { name: "Your question" });
  await question.waitFor();
  await page.keyboard.type("How do I pay in instalments?");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Ask something else" }).waitFor();
  expect(await page.getByRole("table").innerText()).toContain("January");
  expect(await page.locator("pre").innerText()).toContain("def rest");
  expect(faults).toEqual([]);
});

test("a sign-in asks again for a code that was not whole", async () => {
  let signIn = { status: "waiting", method: "claude-code", url: "https://claude.ai/oauth/authorize", error: "" };
  await open(
    {},
    {
      login_action: ({ action, code }) => {
        if (action === "code")
          signIn = { ...signIn, ...(code === "whole" ? { status: "done" } : { error: "That is half of it" }) };
        return signIn;
      },
      check_account: (_, { records }) =>
        Object.assign(records.accounts![0], { status: signIn.status === "done" ? "connected" : "not-configured" }),
    },
  );
  await page.getByRole("button", { name: "Connect", exact: true }).first().press("Enter");
  const code = page.getByRole("textbox", { name: "Code from the page" });
  await code.fill("half");
  await code.press("Enter");
  await page.getByRole("alert").getByText("That is half of it").waitFor();
  await code.fill("whole");
  await code.press("Enter");
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  expect(faults).toEqual([]);
});

test("an unsent question is still there after a restart", async () => {
  await open(connected());
  const question = page.getByRole("textbox", { name: "Your question" });
  await question.fill("Not sent yet");
  await page.reload();
  await expect.poll(() => question.inputValue(), { timeout: patience }).toBe("Not sent yet");
});

test("the palette leads to the settings, where language and colours change at once and stay", async () => {
  await open(connected());
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  await page.keyboard.press("Control+k");
  await page.keyboard.type("sett");
  await page.keyboard.press("Enter");
  await page.getByRole("radio", { name: "Ocean" }).check({ force: true });
  await page.getByRole("tab", { name: "Language and pages" }).click();
  await page.getByRole("button", { name: "Language English" }).press("ArrowDown");
  await page.getByRole("option", { name: "Deutsch" }).press("Enter");
  await page.getByRole("heading", { name: "Einstellungen" }).waitFor();
  await page.reload();
  await page.getByRole("heading", { name: "Einstellungen" }).waitFor();
  expect(await page.locator("html").getAttribute("data-theme")).toBe("ocean");
  expect(faults).toEqual([]);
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
    db_health: ({ action }) => {
      asked.push(action);
      if (action === "repair") throw new Error("The source changed during recovery; original data was kept");
    },
  });
  await page.getByRole("button", { name: "Repair" }).click();
  await page.getByRole("alert").getByText("original data was kept").waitFor();
  await page.getByRole("button", { name: "Use the newest backup" }).click();
  await page.getByRole("button", { name: "Restart with the mended copy" }).click();
  await expect.poll(() => asked, { timeout: patience }).toEqual(["status", "repair", "restoreLatest", "restart"]);
  expect(faults).toEqual([]);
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

test("an answer that asks for tools gives way to the one that had them", async () => {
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

const lastAnswer = () => page.getByRole("article", { name: /^Answer/ }).last();

test("an agent asks before it starts and before it acts, and its changes can be taken back, by keyboard alone", async () => {
  await open(sample(3));
  await page.evaluate(() => (location.hash = "#/chat/new/ben"));
  await page.getByRole("textbox", { name: "Write to Ben" }).waitFor();
  await page.keyboard.type("Change the tax to 21 %");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Let it start" }).press("Enter");
  await page.getByText("npm test -- prices").waitFor();
  await page.getByRole("button", { name: "Allow once" }).press("Enter");
  await page.getByRole("button", { name: "Look at them" }).press("Enter");
  await page.getByText("const tax = 0.21;").waitFor();
  expect(await lastAnswer().getByRole("table").first().innerText()).toContain("January");
  await page.getByRole("button", { name: "Undo" }).press("Enter");
  await page.getByText("The folder is back to what it was before.").waitFor();
  expect(await page.getByRole("list", { name: "Chats" }).innerText()).toContain("Change the tax to 21 %");
  expect(faults).toEqual([]);
});

test("what is written while an agent works reaches it, and a stopped answer keeps what had come", async () => {
  await open(sample(3));
  await page.evaluate(() => (location.hash = "#/chat/new/cleo"));
  const field = page.getByRole("textbox", { name: /Cleo/ });
  await field.fill("A long answer, please");
  await field.press("Enter");
  await lastAnswer().getByText("Three steps").first().waitFor();
  await field.fill("In Czech");
  await field.press("Enter");
  await page.getByText("added while the agent worked").waitFor();
  await page.getByRole("button", { name: "Stop" }).last().click();
  await page.getByText("You stopped this answer.").waitFor();
  expect(await lastAnswer().innerText()).toContain("Three steps");
  await page.getByRole("button", { name: "Go on" }).click();
  await page.getByText("Go on where you stopped.").waitFor();
  expect(faults).toEqual([]);
});

test("a message that is refused stays, and its next try opens no second chat", async () => {
  let opened = 0;
  await open(sample(3), {
    create_run: () => {
      opened++;
      throw new Error("Check and connect this account before sending");
    },
  });
  await page.evaluate(() => (location.hash = "#/chat/new/ada"));
  const field = page.getByRole("textbox", { name: "Write to Ada" });
  await field.fill("Important words");
  await field.press("Enter");
  await page.getByRole("alert").getByText("not connected").waitFor();
  await field.press("Enter");
  await expect.poll(() => opened, { timeout: patience }).toBe(2);
  await page.getByRole("alert").waitFor();
  expect(await field.inputValue()).toBe("Important words");
  expect(await page.getByRole("list", { name: "Chats" }).getByRole("listitem").count()).toBe(4);
});

test("one of twenty thousand chats is found, named, archived and deleted, and comes back", async () => {
  await open(sample());
  await page.evaluate(() => (location.hash = "#/chat"));
  const chats = page.getByRole("list", { name: "Chats" });
  await chats
    .getByRole("button", { name: /Prices/ })
    .first()
    .focus();
  await page.keyboard.press("End");
  await chats.getByText("19998").waitFor();
  await page.keyboard.press("Control+Shift+F");
  await page.keyboard.type("vienna 19997");
  await chats.getByRole("button", { name: /Vienna.* 19997/ }).press("Enter");
  await page.getByRole("heading", { name: /Vienna.* 19997/ }).waitFor();
  await page.keyboard.press("F2");
  await page.keyboard.type("Weekend");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Weekend" }).waitFor();
  await page.getByRole("searchbox").fill("weekend");
  await chats.getByText("Weekend").waitFor();
  for (const [choice, said] of [
    ["Archive", "Chat archived"],
    ["Delete", "Chat deleted"],
  ] as const) {
    await chats.getByRole("button", { name: "More" }).press("Enter");
    await page.getByRole("menuitem", { name: choice }).press("Enter");
    await page.getByRole("status").getByText(said).waitFor();
    await page.getByText("No chat fits.").waitFor();
    await page.getByRole("status").getByRole("button", { name: "Undo" }).last().press("Enter");
    await chats.getByText("Weekend").waitFor();
  }
  expect(faults).toEqual([]);
});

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

test("whoever comes back because of a notification finds its chat", async () => {
  await open(sample(3), { notification_target: () => ({ conversationId: "chat-1" }) });
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  await page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await page.getByRole("heading", { name: "A letter to the landlord about the heating" }).waitFor();
});

test("every page can be read and used by everybody, in light and dark", async () => {
  await open(sample(5));
  const places = [...readFileSync("src/frame/views.ts", "utf8").matchAll(/id: "([a-z]+)"/g)].map(([, id]) => id);
  expect(places).toContain("settings");
  places.push("chat/chat-0");
  await page.emulateMedia({ reducedMotion: "reduce" }); // half faded in, nothing can be read
  const found: string[] = [];
  for (const theme of ["light", "dark"]) {
    await page.evaluate((name) => localStorage.setItem("quarn:theme", name), theme);
    await page.reload();
    await page.evaluate(axe.source);
    for (const place of places) {
      await page.evaluate((id) => (location.hash = `#/${id}`), place);
      await page
        .locator(`nav a[href="#/${place!.split("/")[0]}"][aria-current=page]`)
        .first()
        .waitFor();
      await page.locator("main").getByRole("heading").first().waitFor();
      const { violations } = await page.evaluate(() => (window as unknown as { axe: typeof axe }).axe.run());
      for (const { id, nodes } of violations) found.push(`${theme} ${place}: ${id} ${nodes[0]?.html}`);
    }
  }
  expect(found).toEqual([]);
}, 300_000);

test("the first page needs less than 250 KB of script", () => {
  const document = readFileSync(join(outDir, "index.html"), "utf8");
  const scripts = [...document.matchAll(/(?:src|href)="(\/assets\/[^"]+\.js)"/g)].map(
    ([, path]) => gzipSync(readFileSync(join(outDir, path!))).length,
  );
  expect(scripts.length).toBeGreaterThan(0);
  expect(scripts.reduce((sum, size) => sum + size)).toBeLessThan(250_000);
});
