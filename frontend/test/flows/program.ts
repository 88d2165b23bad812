import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";
import type { Browser, Page } from "playwright-core";
import { afterAll, beforeAll, test } from "vitest";
import { launchBrowser, smallWindow } from "./chromium";
import { waitForPressable } from "./keys";

// Runs the pages with the real program behind them, and with a stand-in agent program that replays output of Claude
// Code.
const program = process.env.TAVREL_PROGRAM;
export const timeout = 60_000;
export let page: Page;
/** The user's home folder, which is empty at first. */
export let home: string;
/** Requests of the program to the user's desktop, such as opening a file. */
export const desktop: { desktop: string; target?: string }[] = [];
let child: ChildProcess;
let browser: Browser;

export const programTest = test.skipIf(!program);

const signedIn = `[auth status]\nprint {"loggedIn": true, "email": "eva@example.org"}`;
const knowsPromptFiles = "[--help]\nprint --exclude-dynamic-system-prompt-sections";

/**
 * Sets what the stand-in for Claude Code does from now on. A section such as "[auth status]" replaces the default one.
 */
export const scriptAgent = (...steps: string[]) =>
  writeFileSync(join(home, "programs/claude.script"), [...steps, signedIn, knowsPromptFiles].join("\n"));
export const answers = `play ${resolve("../tests/standins/claude/answer.jsonl")}`;
export const answer = "Hello from the stand-in service.";

/** Chooses a path in the system's next dialog for files or folders. */
export const choose = (path: string) => child.stdin!.write(`${JSON.stringify({ dialog: [path] })}\n`);

export const press = (name: string) => page.getByRole("button", { name, exact: true }).first().press("Enter");
export const visit = (place: string) => page.evaluate((hash) => (location.hash = hash), `#/${place}`);

const call = (command: string, args: object) =>
  page.evaluate(async (body) => {
    const headers = { "Content-Type": "application/json" };
    return (await (await fetch("/bridge/call", { method: "POST", headers, body })).json()).result;
  }, JSON.stringify({ command, args }));
/** Calls an action of the program, as a page can do. */
export const workspace = (action: string, payload: object) => call("workspace_call", { action, payload });

beforeAll(async () => {
  if (!program) return;
  home = mkdtempSync(join(tmpdir(), "tavrel-home-"));
  const programs = join(home, "programs");
  mkdirSync(programs);
  symlinkSync(resolve("../tests/standins/agent"), join(programs, "claude"));
  scriptAgent("read", answers);
  child = spawn(program, ["--http", "0"], {
    env: {
      HOME: home,
      PATH: `${programs}:/usr/bin:/bin`,
      LANG: "C.UTF-8",
      TAVREL_TEST_REDIRECTS: process.env.TAVREL_TEST_REDIRECTS,
    },
    stdio: ["pipe", "pipe", "inherit"],
  });
  const address = await new Promise<string>((found) =>
    createInterface({ input: child.stdout! }).on("line", (line) => {
      const message = JSON.parse(line);
      if (message.address) found(message.address);
      if (message.desktop) desktop.push(message);
    }),
  );
  browser = await launchBrowser();
  page = await browser.newPage(smallWindow);
  page.setDefaultTimeout(timeout);
  waitForPressable(page, timeout);
  await page.goto(address);
});

afterAll(async () => {
  await browser?.close();
  if (!child) return;
  const gone = new Promise((resolve) => child.on("exit", () => resolve(true)));
  child.stdin!.end();
  const late = new Promise((resolve) => setTimeout(resolve, 30_000, false));
  if (!(await Promise.race([gone, late]))) {
    child.kill("SIGKILL");
    throw new Error("The program doesn't end"); // its output says what it is waiting for
  }
  rmSync(home, { recursive: true, force: true });
});
