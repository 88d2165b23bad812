import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type Browser, type Page, devices } from "playwright-core";
import { afterAll, beforeAll, expect, inject, test } from "vitest";
import { launchBrowser } from "./chromium";

// The phone page with a computer in memory.
let browser: Browser;
let phone: Page;
let isAsleep = false;

const ann = { id: "ann", name: "Ann", role: "", avatar: "", status: "free", projects: [] };
const home = {
  me: { name: "" },
  connection: { computer: "Desk" },
  agents: [ann],
  todos: [
    { id: "tea", title: "Buy tea", note: "", due: null, status: "open", ownerId: "user", project: "", result: "" },
  ],
  ...Object.fromEntries(["approvals", "running", "activity", "posts", "chats", "results"].map((name) => [name, []])),
  ...Object.fromEntries(["projects", "avatars", "limits"].map((name) => [name, []])),
  today: { schedules: [] },
  promotion: { channels: [], scheduled: [], done: [] },
};
const said = (count: number) => ({
  role: count % 2 ? "user" : "assistant",
  text: `Message ${count} ${"and more ".repeat(count % 7 ? 5 : 50)}`,
  timestamp: count,
  docs: [],
  images: [],
});
/** The computer sends the last 40 messages. */
const chat = {
  conversationId: "first",
  messages: Array.from({ length: 40 }, (_, index) => said(index)),
  queue: [] as object[],
};

beforeAll(async () => {
  browser = await launchBrowser();
  const context = await browser.newContext({ ...devices["Pixel 7"], locale: "en-GB" });
  phone = await context.newPage();
  const page = readFileSync(join(inject("pages"), "phone/page.html"), "utf8");
  await phone.addInitScript(() => localStorage.setItem("tavrel-token", "known"));
  await phone.route("**/*", (route) => {
    const { pathname } = new URL(route.request().url());
    if (pathname === "/") return route.fulfill({ body: page, contentType: "text/html" });
    if (isAsleep) return route.abort();
    if (pathname === "/api/state") return route.fulfill({ json: home });
    if (pathname === "/api/chat") return route.fulfill({ json: chat });
    if (pathname === "/api/todo") home.todos[0]!.status = route.request().postDataJSON().status;
    return route.fulfill({ json: {} });
  });
  await phone.goto("https://desk.test/");
});

afterAll(() => browser?.close());

const tap = (name: string | RegExp) => phone.getByRole("button", { name, exact: true }).tap();

test("a task is ticked off by one tap while the user is writing another one", async () => {
  await tap("Tasks");
  await phone.getByRole("textbox").fill("Buy cups");
  await phone.getByRole("checkbox", { name: "Buy tea" }).tap();
  await phone.getByRole("checkbox", { name: "Buy tea", checked: true }).waitFor();
  await phone.getByRole("textbox").blur();
});

test("the text that the user reads stays in place when messages are sent or arrive, and the oldest ones leave", async () => {
  await tap("Reception");
  await tap(/^Ann/);
  const read = phone.getByText("Message 20 ");
  await read.waitFor();
  isAsleep = true;
  await phone.getByRole("textbox").fill("One more");
  await tap("Send");
  await phone.getByText("Waiting for your computer").waitFor();
  await read.evaluate(
    (text) =>
      new Promise((scrolled) => {
        document.addEventListener("scroll", scrolled, { capture: true, once: true });
        text.scrollIntoView();
      }),
  );
  const { y } = (await read.boundingBox())!;
  isAsleep = false;
  await phone.getByText("Waiting for your computer").waitFor({ state: "detached" });
  chat.messages = chat.messages.slice(2).concat(said(40), said(41));
  await phone.getByText("Message 41 ").waitFor({ state: "attached" });
  expect((await read.boundingBox())!.y).toBeCloseTo(y, 0);
});

test("an agent whose first request is in line doesn't ask for one", async () => {
  Object.assign(chat, { messages: [], queue: [{ id: "milk", text: "Buy milk" }] });
  await phone.getByText("Next in line").waitFor();
  expect(await phone.getByText("What should be done?").count()).toBe(0);
});

test("a double tap on Send doesn't start a recording", async () => {
  await phone.getByRole("textbox").fill("And bread");
  const { x, y } = (await phone.getByRole("button", { name: "Send", exact: true }).boundingBox())!;
  await phone.touchscreen.tap(x + 9, y + 9);
  await phone.getByRole("button", { name: "Speak" }).waitFor();
  await phone.touchscreen.tap(x + 9, y + 9);
  expect(await phone.getByRole("textbox").isVisible()).toBe(true);
});

test("the announcement of a report leads to it", async () => {
  Object.assign(chat, { messages: [{ ...said(0), report: "news" }], queue: [] });
  const asked = phone.waitForRequest(/conversation=news/);
  await tap("Open the report");
  await asked;
});
