import { type ChildProcess, spawn } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { createInterface } from "node:readline";
import { type Browser, type Page, chromium } from "playwright-core";
import { afterAll, beforeAll, expect, test } from "vitest";

// The pages with the real program behind them, and an agent program that plays what Claude Code said.
const program = process.env.TAVREL_PROGRAM;
const patience = 60_000;
let home: string;
let programs: string;
let child: ChildProcess;
let browser: Browser;
let page: Page;

const signedIn = `[auth status]\nprint {"loggedIn": true, "email": "eva@example.org"}`;
const knowsPromptFiles = "[--help]\nprint --exclude-dynamic-system-prompt-sections";

const play = (...steps: string[]) =>
  writeFileSync(join(programs, "claude.script"), [...steps, signedIn, knowsPromptFiles].join("\n"));
const answers = `play ${resolve("../tests/standins/claude/answer.jsonl")}`;
const answer = "Hello from the stand-in service.";

/** The file of that name below the folder in which agents work. */
function made(name: string): string | undefined {
  const folder = join(home, "Tavrel");
  const found = existsSync(folder)
    ? readdirSync(folder, { recursive: true, encoding: "utf8" }).find((path) => path.endsWith(`/${name}`))
    : undefined;
  return found && readFileSync(join(folder, found), "utf8");
}

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), "tavrel-home-"));
  programs = join(home, "programs");
  mkdirSync(programs);
  symlinkSync(resolve("../tests/standins/agent"), join(programs, "claude"));
  child = spawn(program!, ["--http", "0"], {
    env: { HOME: home, PATH: `${programs}:/usr/bin:/bin`, LANG: "C.UTF-8" },
    stdio: ["pipe", "pipe", "inherit"],
  });
  const address = await new Promise<string>((found) =>
    createInterface({ input: child.stdout! }).on("line", (line) => {
      const said = JSON.parse(line);
      if (said.address) found(said.address);
    }),
  );
  browser = await chromium.launch({ executablePath: "/usr/bin/chromium", args: ["--no-sandbox"] });
  page = await browser.newPage({ viewport: { width: 800, height: 600 }, locale: "en-GB" });
  page.setDefaultTimeout(patience);
  await page.goto(address);
});

afterAll(async () => {
  await browser?.close();
  if (child) {
    const gone = new Promise((resolve) => child.on("exit", resolve));
    child.stdin!.end();
    await gone;
  }
  rmSync(home, { recursive: true, force: true });
});

const press = (name: string) => page.getByRole("button", { name, exact: true }).first().press("Enter");
const open = (place: string) => page.evaluate((hash) => (location.hash = hash), `#/${place}`);

test.skipIf(!program)(
  `from the first start to work that is undone${program ? "" : " (skipped: TAVREL_PROGRAM names no program)"}`,
  async () => {
    play("read", answers);
    await press("Connect");
    const question = page.getByRole("textbox", { name: "Your question" });
    await question.fill("What is the third number?");
    await question.press("Enter");
    await page.getByText(answer).waitFor();

    await open("agents/new");
    await page.getByRole("textbox", { name: "Name" }).fill("Ben");
    await page.getByRole("switch", { name: /^Works on a copy/ }).press("Space");
    await press("Create the agent");
    await press("New chat");

    play("read", "write offer.txt Two teas for one", answers);
    const field = page.getByRole("textbox", { name: "Write to Ben" });
    await field.fill("Write an offer");
    await field.press("Enter");
    await page.getByRole("heading", { name: "Ben is ready and waits for your word" }).waitFor();
    await page.getByRole("link", { name: /^Work.*1/ }).press("Enter");
    await press("Let it start");
    await page.getByText("These changes are in a copy and wait for you.").waitFor();
    expect(made("offer.txt")).toBeUndefined();
    await press("Take them over");
    await page
      .getByRole("list", { name: "Finished work" })
      .getByRole("button", { name: /Write an offer/ })
      .press("Enter");
    await page.getByText("These changes are in your folder.").waitFor();
    await press("Look at them");
    await page.getByText("Two teas for one").waitFor();
    expect(made("offer.txt")).toBe("Two teas for one\n");
    await press("Undo");
    await page.getByText("The folder is back to what it was before.").waitFor();
    expect(made("offer.txt")).toBeUndefined();

    play("read", "sleep 1000");
    await press("Open the chat");
    await field.fill("Write another one");
    await field.press("Enter");
    await press("Let it start");
    await press("Stop");
    await page.getByText("You stopped this answer.").waitFor();
  },
  300_000,
);

test.skipIf(!program)("folders for agents are chosen in the settings", async () => {
  const choose = (folder: string) => child.stdin!.write(`${JSON.stringify({ dialog: [folder] })}\n`);
  const files = join(home, "Files");
  mkdirSync(join(files, "Recipes"), { recursive: true });

  await open("settings/folders");
  choose(join(home, "Workshop"));
  await press("Choose another…");
  await press("Use this folder");
  await page.getByText(join(home, "Workshop"), { exact: true }).waitFor();
  expect(existsSync(join(home, "Workshop"))).toBe(true);

  choose(files);
  await press("Choose a folder…");
  const recipes = page.getByRole("switch", { name: "Recipes" });
  await recipes.press("Space");
  const isOn = () => expect.poll(() => recipes.isChecked(), { timeout: patience }).toBe(true);
  await isOn();
  await page.reload();
  await isOn();
});
