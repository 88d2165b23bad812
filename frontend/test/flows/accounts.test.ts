import { type Server, createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect } from "vitest";
import { open, page, play, press, walk } from "./program";

/** A service that speaks as OpenAI's does, on this computer. */
let service: Server;
let asked: (string | undefined)[] = [];

beforeAll(async () => {
  service = createServer(({ headers }, answer) => {
    asked.push(headers.authorization);
    answer.setHeader("Content-Type", "application/json");
    answer.end(JSON.stringify({ object: "list", data: [{ id: "small" }, { id: "large" }] }));
  });
  await new Promise<void>((listening) => service.listen(0, "127.0.0.1", listening));
});

afterAll(() => service.close());

const focused = () => page.evaluate(() => (document.activeElement as HTMLElement).innerText);

walk("a second and a third account are added by keyboard from the page of accounts", async () => {
  await press("Connect");
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  await open("accounts");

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
  await expect.poll(focused).toBe("Add an account");

  play(
    "[auth login]",
    "print Visit: https://claude.ai/oauth/authorize?code=true",
    "piece Paste code here > ",
    "read",
    "[auth status]",
    `print {"loggedIn": false}`,
  );
  await press("Add an account");
  await press("Connect");
  await page.getByRole("textbox", { name: "Code from the page" }).fill("abcdefghij0123456789#state");
  play("[auth status]", `print {"loggedIn": true, "email": "adam@example.org"}`);
  await press("Continue");
  await page.getByText("connected", { exact: true }).nth(2).waitFor();
  await expect.poll(focused).toBe("Add an account");
});
