import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { home, visit, page, press, programTest } from "./program";

const put = (name: string, text: string) => {
  mkdirSync(join(home, name, ".."), { recursive: true });
  writeFileSync(join(home, name), text);
};
const skill = (text: string) =>
  put(".agents/skills/brand/SKILL.md", `---\nname: brand\ndescription: Colors\n---\n${text}\n`);

/** A tool server with a single tool. */
const server = `
require("readline").createInterface({ input: process.stdin }).on("line", (line) => {
  const { id, method } = JSON.parse(line);
  const result = method === "initialize" ? { serverInfo: { name: "notes" } } : { tools: [{ name: "remember" }] };
  if (id) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
});`;

programTest("a skill from another program is assigned to an agent in the version that the user has read", async () => {
  skill("Everything is green.");
  put("notes.js", server);
  put(".codex/config.toml", `[mcp_servers.notes]\ncommand = "node"\nargs = ["${join(home, "notes.js")}"]\n`);
  await press("Connect Claude");
  await page.getByRole("textbox", { name: "Your question" }).waitFor();

  await visit("agents/gallery");
  await press("Hire Felix");
  await press("Create the agent");
  await page.getByRole("link", { name: /Felix/ }).waitFor();

  await visit("agents/skills");
  await page.getByRole("button", { name: /^brand/ }).press("Enter");
  await page.getByText("Everything is green.").waitFor();
  await press("Give");
  await page.getByText("Has its text").waitFor();
  skill("Everything is red now.");

  await visit("connections/servers");
  await press("Add");
  await press("Test");
  await page.getByText("remember").waitFor();
  await press("Save");
  await page.getByText("For all agents that work with files", { exact: false }).waitFor();

  await visit("agents");
  await press("New chat");
  await page.getByRole("textbox", { name: /Felix/ }).fill("Which colour?");
  await page.keyboard.press("Enter");
  await page.getByText("Hello from the stand-in service.").first().waitFor();
  const calls = readFileSync(join(home, "programs/claude.calls"), "utf8");
  expect(calls).toContain("Everything is green.");
  expect(calls).not.toContain("Everything is red now.");
  expect(calls).toContain("mcp__user_notes");

  await visit("agents/skills");
  await page.getByRole("button", { name: /^brand/ }).press("Enter");
  await page.getByText("It has changed since then.", { exact: false }).waitFor();
  await press("Give the new version");
  await page.getByText("Has its text").waitFor();
});
