import type { Browser, Page } from "playwright-core";
import { type Plugin, type PreviewServer, preview } from "vite";
import { afterAll, afterEach, beforeAll, inject } from "vitest";
import { standInBackEnd } from "../../dev/standInBackEnd";
import { launchBrowser, smallWindow } from "./chromium";
import { waitForPressable } from "./keys";

// The Content-Security-Policy of the program's pages. Only the connection to the back end differs in an ordinary
// browser.
const policy =
  "default-src 'self'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data:; font-src 'self'; connect-src 'self'; object-src 'none'; base-uri 'none'; frame-src 'none'; form-action 'none'";

const contentSecurityPolicy: Plugin = {
  name: "under-policy",
  configurePreviewServer: ({ middlewares }) => {
    middlewares.use((_, response, next) => {
      response.setHeader("Content-Security-Policy", policy);
      next();
    });
  },
};

export const timeout = 30_000;
let browser: Browser;
let server: PreviewServer;
export let page: Page;
export let pageErrors: string[];

beforeAll(async () => {
  browser = await launchBrowser();
  const first = await browser.newPage();
  waitForPressable(first, timeout);
  await first.close();
});

afterEach(async () => {
  await page?.context().close();
  await server?.close();
});

afterAll(async () => {
  await browser?.close();
});

/** Opens the first page with a back end in memory that has these records. */
export async function open(records = {}, special: Parameters<typeof standInBackEnd>[1] = {}) {
  server = await preview({
    logLevel: "error",
    configFile: false,
    build: { outDir: inject("pages") },
    preview: { host: "127.0.0.1", port: 0 },
    plugins: [contentSecurityPolicy, standInBackEnd(records, special)],
  });
  page = await browser.newPage(smallWindow);
  page.setDefaultTimeout(timeout);
  pageErrors = [];
  page.on("pageerror", (fault) => pageErrors.push(fault.message));
  page.on("console", (message) => message.type() === "error" && pageErrors.push(message.text()));
  await page.goto(server.resolvedUrls!.local[0]!);
}

/** Opens a page, such as "plan/tasks". */
export const visit = (place: string) => page.evaluate((hash) => (location.hash = hash), `#/${place}`);

/** Records of a user with one account. */
export const connected = () => ({
  accounts: [{ id: "a", alias: "Claude", method: "claude-code", provider: "anthropic", status: "connected" }],
});
