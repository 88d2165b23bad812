import { chmodSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import { home, visit, page, press, programTest } from "./program";

const id = (letter: string) => letter.repeat(40);
const file = { path: "README.md", type: "blob", mode: "100644", sha: id("b"), size: 27 };
const github: Record<string, unknown> = {
  user: { login: "eva", id: 7 },
  "user/repos?per_page=100&sort=updated": [{ full_name: "Eva/Tea" }],
  "repos/eva/tea": { id: 5, full_name: "Eva/Tea", private: true },
  "repos/eva/tea/commits?per_page=1": [{ sha: id("c"), commit: { tree: { sha: id("a") } } }],
  [`repos/eva/tea/git/trees/${id("a")}`]: { tree: [file], truncated: false },
  [`repos/eva/tea/git/blobs/${id("b")}`]: {
    encoding: "base64",
    content: Buffer.from("The gate opens with 4711.\n").toString("base64"),
  },
};

programTest("an agent gets a file from GitHub after the user has approved it, until it is revoked", async () => {
  const program = join(home, "programs/gh");
  const answers = Object.entries(github).map(([path, said]) => `'${path}') echo '${JSON.stringify(said)}' ;;`);
  writeFileSync(program, `#!/bin/sh\ncase "$6" in\n${answers.join("\n")}\n*) exit 1 ;;\nesac\n`);
  chmodSync(program, 0o700);

  await press("Connect Claude");
  await page.getByRole("textbox", { name: "Your question" }).waitFor();
  await visit("agents/gallery");
  await press("Hire Felix");
  await press("Create the agent");
  await page.getByRole("link", { name: /Felix/ }).waitFor();
  await visit("projects/new");
  await page.getByRole("textbox", { name: "Name" }).fill("Tea");
  await press("Create the project");
  await page.getByRole("heading", { name: "Tea" }).first().waitFor();

  await visit("connections/github");
  await press("Connect a repository");
  await page.getByRole("button", { name: /^Repository/ }).press("Enter");
  await page.getByRole("option", { name: "Eva/Tea" }).press("Enter");
  await press("Continue");
  await page.getByText("You are eva on GitHub", { exact: false }).waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Connect", exact: true }).press("Enter");
  await press("Show it something");
  await press("Read it");
  await page.getByText("The gate opens with 4711.").waitFor();
  await press("Approve");
  await page.getByRole("button", { name: "Take back README.md" }).waitFor();

  const ask = async (question: string) => {
    await visit("projects");
    await page.getByRole("link", { name: /Tea/ }).first().press("Enter");
    await press("New chat");
    await page.getByRole("radio", { name: /Felix/ }).press(" ");
    await page.getByRole("textbox", { name: /^Write/ }).fill(question);
    await page.keyboard.press("Enter");
    await page.getByText("Hello from the stand-in service.").first().waitFor();
    const calls = readFileSync(join(home, "programs/claude.calls"), "utf8").split("\n");
    return calls.filter((call) => call.includes(question)).join("\n");
  };
  expect(await ask("How does the gate open?")).toContain("4711");
  await visit("connections/github");
  await press("Take back README.md");
  await page.getByRole("button", { name: "Take back README.md" }).waitFor({ state: "detached" });
  expect(await ask("And what opens the gate now?")).not.toContain("4711");
});
