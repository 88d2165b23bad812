import { chmodSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect } from "vitest";
import { home, visit, page, timeout, scriptAgent, press, programTest, workspace } from "./program";

const opensPage = JSON.stringify({
  type: "assistant",
  message: { content: [{ type: "tool_use", name: "mcp__tavrel_browser__navigate_page", input: {} }] },
});

programTest(
  "the user watches an agent's browser, takes over and returns control",
  async () => {
    // Chromium can't use its sandbox as root, and the app never turns that off.
    const chromium = join(home, "programs/chromium");
    writeFileSync(chromium, `#!/bin/sh\nexec /usr/bin/chromium ${process.getuid?.() ? "" : "--no-sandbox"} "$@"\n`);
    chmodSync(chromium, 0o700);
    const written: string[] = [];
    const site = createServer(({ url = "" }, response) => {
      if (url.startsWith("/say?")) written.push(decodeURIComponent(url.slice(5)));
      response.setHeader("Content-Type", "text/html");
      response.end(`<input autofocus style="position: fixed; inset: 0; width: 100%"
        oninput="fetch('/say?' + encodeURIComponent(value))"><script>fetch("/say?here")</script>`);
    }).listen(0, "127.0.0.1");
    await new Promise((ready) => site.on("listening", ready));

    await press("Connect Claude");
    await page.getByRole("textbox", { name: "Your question" }).waitFor();
    const [account] = (await workspace("bootstrap", {})).accounts;
    await workspace("save", {
      kind: "agents",
      value: { id: "ada", name: "Ada", role: "x", accountId: account.id, permission: "full", autoApprove: true },
    });
    const chat = await workspace("newConversation", { accountId: account.id, agentId: "ada", projectId: "" });
    await visit(`chat/${chat.id}`);
    await page.reload();

    scriptAgent("read", `print ${opensPage}`, "sleep 1000");
    await page.setViewportSize({ width: 1200, height: 800 });
    await page.getByRole("textbox", { name: "Write to Ada" }).fill("Order the parcels");
    await page.keyboard.press("Enter");
    await page.getByText("Ada is working on this page").waitFor();
    await press("Take over");
    await page.getByText("Ada has stopped. The page is yours.").waitFor();

    const address = page.getByRole("textbox", { name: "Address, or what to search for" });
    await expect.poll(() => address.inputValue(), { timeout }).not.toBe(""); // the browser is open
    await address.fill(`127.0.0.1:${(site.address() as AddressInfo).port}`);
    await address.press("Enter");
    await expect.poll(() => written, { timeout }).toContain("here");
    await page.locator("canvas").click();
    await page.keyboard.type("14 parcels");
    await expect.poll(() => written, { timeout }).toContain("14 parcels");

    await press("Let Ada continue");
    await page.getByText("Continue where you left off.").waitFor();
    await press("Stop");
    site.close();
  },
  300_000,
);
