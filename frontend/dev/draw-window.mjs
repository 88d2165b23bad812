// Takes the screenshot of the window for the README. It shows an agent's changes that wait for approval.
import { writeFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";
import { createServer, runnerImport } from "vite";

const now = Math.floor(Date.now() / 1000);
const minutesAgo = (count) => now - count * 60;

const agent = (id, name, avatar) => ({ id, name, avatar, accountId: "claude", permission: "ask" });
const chat = (id, title, agentId, projectId, minutes) => ({
  id,
  title,
  agentId,
  accountId: "claude",
  timestamp: minutesAgo(minutes),
  type: "native",
  organization: { projectId, title: "", pinned: false, archived: false, tags: [] },
});
const message = (role, text, minutes) => ({
  id: role,
  conversationId: "hours",
  role,
  text,
  timestamp: minutesAgo(minutes),
  metadata: { taskId: "change" },
});

const asked = "From March on we open at eight, and breakfast costs 8.50. Please change that on our website.";
const answer = "Done: the new hours are on the page **Visit us**, and the new price is in the menu.";
const diff = `diff --git a/visit.md b/visit.md
--- a/visit.md
+++ b/visit.md
@@ -3,2 +3,2 @@
 ## When we are open
-Tuesday to Sunday, 9:00 to 18:00
+Tuesday to Sunday, 8:00 to 18:00
diff --git a/menu.md b/menu.md
--- a/menu.md
+++ b/menu.md
@@ -8,2 +8,2 @@
 Porridge with pears: 5.20
-Breakfast for one: 7.90
+Breakfast for one: 8.50
`;

const records = {
  accounts: [{ id: "claude", alias: "Claude", method: "claude-code", provider: "anthropic", status: "connected" }],
  agents: [
    agent("nora", "Nora", "v3-10-nora"),
    agent("paul", "Paul", "v3-122-idris"),
    agent("lena", "Lena", "v3-59-lara"),
  ],
  projects: [{ id: "cafe", name: "Harbour Café", icon: "coffee" }],
  conversations: [
    chat("hours", "New opening hours on the website", "nora", "cafe", 4),
    chat("lease", "What does the new lease change?", "paul", "cafe", 10),
    chat("meeting", "Tasks from Monday's meeting", "lena", "cafe", 170),
    chat("beans", "Compare three coffee roasters", "", "cafe", 1500),
    chat("trip", "A weekend in Ghent with the children", "", "", 3100),
    chat("letter", "Letter about the heating", "paul", "", 4700),
  ],
  messages: [message("user", asked, 4), message("assistant", answer, 2)],
  tasks: [
    {
      id: "change",
      conversationId: "hours",
      agentId: "nora",
      status: "completed",
      prompt: asked,
      output: answer,
      createdAt: minutesAgo(4),
      finishedAt: minutesAgo(2),
      changes: ["visit.md", "menu.md"].map((path) => ({ status: "M", path })),
      diff,
      hasDiff: true,
      isolated: true,
      pendingMerge: true,
    },
    { id: "read", conversationId: "lease", agentId: "paul", status: "running", createdAt: minutesAgo(1) },
  ],
  toolRequests: [{ run: "read", id: "old", tool: "Read", input: '{ "file_path": "old-lease.pdf" }', at: now }],
};

const { module } = await runnerImport(fileURLToPath(new URL("standInBackEnd.ts", import.meta.url)));
const server = await createServer({
  plugins: [module.standInBackEnd(records)],
  server: { port: 0 },
  logLevel: "error",
});
await server.listen();
const browser = await chromium.launch({ executablePath: "/usr/bin/chromium" });
const page = await browser.newPage({
  viewport: { width: 1280, height: 824 },
  locale: "en-GB",
  reducedMotion: "reduce",
});
await page.goto(`${server.resolvedUrls.local[0]}#/chat/hours`);
await page.getByRole("button", { name: "Review" }).click();
await page.getByText("Breakfast for one: 8.50").waitFor();
await page.locator("strong", { hasText: "Visit us" }).waitFor();
await page.getByRole("textbox", { name: "Write to Nora" }).click();
const camera = await page.context().newCDPSession(page);
const clip = { x: 0, y: 0, ...page.viewportSize(), scale: 2 };
const { data } = await camera.send("Page.captureScreenshot", { format: "webp", quality: 85, clip });
await writeFile(new URL("window.webp", import.meta.url), Buffer.from(data, "base64"));
await browser.close();
await server.close();
