import { symlinkSync, writeFileSync } from "node:fs";
import { type Server, createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join, resolve } from "node:path";
import { afterAll, beforeAll, expect } from "vitest";
import { home, visit, page, timeout, scriptAgent, press, programTest } from "./program";

/** Local service with the same API as OpenAI's. */
let service: Server;
let asked: (string | undefined)[] = [];

beforeAll(async () => {
  service = createServer(({ url, headers }, answer) => {
    asked.push(headers.authorization);
    if (headers.authorization === "Bearer wrong-key") return answer.writeHead(401).end();
    if (!url!.startsWith("/v1/")) return answer.writeHead(404).end();
    if (url!.endsWith("/completions")) {
      answer.setHeader("Content-Type", "text/event-stream");
      const choice = { delta: { content: "Here is the large one" }, finish_reason: "stop" };
      return answer.end(`data: ${JSON.stringify({ choices: [choice] })}\n\ndata: [DONE]\n\n`);
    }
    answer.setHeader("Content-Type", "application/json");
    answer.end(JSON.stringify({ object: "list", data: [{ id: "small" }, { id: "large" }] }));
  });
  await new Promise<void>((listening) => service.listen(0, "127.0.0.1", listening));
});

afterAll(() => service.close());

const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).innerText);

programTest("a second and a third account are added by keyboard from the page of accounts", async () => {
  await press("Connect Claude");
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  await visit("accounts");

  await press("Add an account");
  await press("Use a key");
  await page.getByRole("button", { name: /^Service/ }).press("Enter");
  await page.keyboard.type("on this computer");
  await page.keyboard.press("Enter");
  const { port } = service.address() as AddressInfo;
  await page.getByRole("textbox", { name: "Address" }).fill(`http://127.0.0.1:${port}/v1`);
  await page.getByRole("textbox", { name: "API key" }).fill("key-of-mine");
  await page.keyboard.press("Enter");
  await page.getByText(/A service on this computer · 2 models/).waitFor();
  expect(asked).toContain("Bearer key-of-mine");
  await expect.poll(focused, { timeout }).toBe("Add an account");

  scriptAgent(
    "[auth login]",
    "print Visit: https://claude.ai/oauth/authorize?code=true",
    "piece Paste code here > ",
    "read",
    "[auth status]",
    `print {"loggedIn": false}`,
  );
  await press("Add an account");
  await press("Connect Claude");
  await page.getByRole("textbox", { name: "Code from the page" }).fill("abcdefghij0123456789#state");
  scriptAgent("[auth status]", `print {"loggedIn": true, "email": "adam@example.org"}`);
  await press("Continue");
  await page.getByText("connected", { exact: true }).nth(2).waitFor();
  await expect.poll(focused, { timeout }).toBe("Add an account");
});

programTest("a mistyped address is corrected, and a changed address doesn't get the saved key", async () => {
  const { port } = service.address() as AddressInfo;
  const host = `http://127.0.0.1:${port}`;
  const accounts = page.locator("main li, main [class*=entry]");
  const before = await accounts.count();
  const address = page.getByRole("textbox", { name: "Address" });
  const key = page.getByRole("textbox", { name: /API key/ });
  const use = async (typed: string) => {
    await press("Add an account");
    await press("Use a key");
    await page.getByRole("button", { name: /^Service/ }).press("Enter");
    await page.keyboard.type("on this computer");
    await page.keyboard.press("Enter");
    await address.fill(typed);
    await page.keyboard.press("Enter");
  };
  await use("http://127.0.0.1:1/v1");
  await page.getByRole("alert").waitFor();
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  await expect.poll(() => accounts.count(), { timeout }).toBe(before);

  await use("http://127.0.0.1:1/v1");
  await page.getByRole("alert").waitFor();
  await address.fill(`${host}/elsewhere`);
  await page.keyboard.press("Enter");
  await page.getByText("lists no models", { exact: true }).waitFor();
  await expect.poll(() => accounts.count(), { timeout }).toBe(before + 1);

  await press("More for AI on this computer 2");
  await page.getByRole("menuitem", { name: "Edit" }).press("Enter");
  await key.fill("first-key");
  await address.fill(`${host}/v1`);
  await page.keyboard.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await page.getByText("lists no models", { exact: true }).count()).toBe(0);

  asked = [];
  await press("More for AI on this computer 2");
  await page.getByRole("menuitem", { name: "Edit" }).press("Enter");
  await address.fill(`http://localhost:${port}/v1`);
  await page.getByText("The saved key belongs to another address").waitFor();
  await address.press("Enter");
  await expect.poll(() => asked, { timeout }).toEqual([undefined]);

  await press("More for AI on this computer 2");
  await page.getByRole("menuitem", { name: "Edit" }).press("Enter");
  const refusal = page.getByRole("dialog").getByRole("alert");
  await key.fill("wrong-key");
  await key.press("Enter");
  await refusal.waitFor();
  await page.keyboard.press("Escape");
  await press("Connect");
  await refusal.waitFor();
  await key.fill("right-key");
  await key.press("Enter");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  expect(await page.getByText("not connected", { exact: true }).count()).toBe(0);
});

programTest("the models of all accounts are in one list, and the button shows the selected one", async () => {
  await visit("chat/new");
  await page.getByRole("button", { name: "Model Automatic" }).press("Enter");
  await page.keyboard.type("large");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: /^Model AI on this computer · large/ }).waitFor();
  await page.getByRole("textbox", { name: "Write what you need" }).fill("Who are you?");
  await page.keyboard.press("Enter");
  await page.getByRole("article").getByText("Here is the large one").waitFor();
  await page.getByRole("button", { name: /^Model AI on this computer · large/ }).press("Enter");
  await page.keyboard.type("opus");
  await page.keyboard.press("Enter");
  await page.getByRole("textbox", { name: "Write to Claude" }).waitFor();
});

programTest(
  "an answer that failed because of an expired sign-in links to the accounts, where it is renewed",
  async () => {
    const status = (printed: object) => ["[auth status]", `print ${JSON.stringify(printed)}`];
    const failure = { type: "result", is_error: true, result: "Failed to authenticate: OAuth session expired" };
    scriptAgent("read", `print ${JSON.stringify(failure)}`);
    await visit("chat/new");
    await page.getByRole("textbox", { name: "Write what you need" }).fill("And who are you?");
    await page.keyboard.press("Enter");
    await press("Go to accounts");
    const expired = page.getByText("sign-in expired", { exact: true });
    await expired.waitFor();

    const logIn = ["[auth login]", "print Visit: https://claude.ai/oauth/authorize?code=true", "read"];
    scriptAgent(...logIn, ...status({ loggedIn: false }));
    await press("Add an account");
    await press("Connect Claude"); // adds another account instead of connecting the expired one
    const another = page.getByRole("dialog", { name: "Sign in to Claude 3" });
    await another.waitFor();
    await visit("chat/new"); // like leaving the page with the palette
    await visit("accounts");
    await page.getByText("Claude 3").waitFor({ state: "detached" });
    await press("Add an account");
    await press("Connect Claude");
    await another.waitFor();
    await page.keyboard.press("Escape");
    await another.waitFor({ state: "detached" });
    await page.keyboard.press("Escape");
    await page.getByRole("dialog").waitFor({ state: "detached" });

    scriptAgent(...logIn, ...status({ loggedIn: false }));
    await press("Connect");
    await page.getByRole("textbox", { name: "Code from the page" }).fill("abcdefghij0123456789#state");
    scriptAgent(...status({ loggedIn: true, email: "ivo@example.org" }));
    await press("Continue");
    await page.getByText(/ivo@example.org/).waitFor();
    await expired.waitFor({ state: "detached" });
  },
);

programTest("a program that detects an expired sign-in only on a request can be signed in again", async () => {
  const programs = join(home, "programs");
  const ended = { id: 2, error: { message: "Your refresh token has expired. Please log out and sign in again." } };
  const signIn = ["[login status]", "[login]", "print https://auth.openai.com/codex/device", "print ABCD-1234", "read"];
  const tells = ["[app-server]", `print {"id":1,"result":{}}`, `print ${JSON.stringify(ended)}`, "read all"];
  writeFileSync(join(programs, "codex.script"), [...signIn, ...tells].join("\n"));
  symlinkSync(resolve("../tests/standins/agent"), join(programs, "codex"));

  await press("Add an account");
  await press("Connect ChatGPT");
  await page.getByText("sign-in expired", { exact: true }).waitFor();
  const checks = async () => {
    await press("More for ChatGPT");
    await page.getByRole("menuitem", { name: "Check the connection" }).press("Enter");
    await page.getByRole("dialog", { name: "Sign in to ChatGPT" }).getByText("ABCD-1234").waitFor();
  };
  await checks();
  await visit("chat/new"); // leaving the page, as with the palette, must not keep the account busy
  await page.getByRole("textbox", { name: "Write what you need" }).waitFor();
  await visit("accounts");
  await checks();
  await page.keyboard.press("Escape");
});

programTest("an account that rejects requests shows until when", async () => {
  const limit = { status: "rejected", rateLimitType: "five_hour", resetsAt: Math.round(Date.now() / 1000) + 7200 };
  const events = [
    { type: "rate_limit_event", rate_limit_info: limit },
    { type: "result", is_error: true, result: "You've hit your 5-hour limit" },
  ];
  scriptAgent("read", ...events.map((event) => `print ${JSON.stringify(event)}`));
  await visit("chat/new");
  await page.getByRole("textbox", { name: "Write what you need" }).fill("And you?");
  await page.keyboard.press("Enter");
  await page
    .getByRole("alert")
    .getByText(/wait until it renews/)
    .waitFor();
  await visit("accounts");
  await page.getByText(/^Limit reached/).waitFor();
});
