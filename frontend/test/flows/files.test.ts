import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect } from "vitest";
import {
  answers,
  choose,
  desktop,
  home,
  visit,
  page,
  timeout,
  scriptAgent,
  press,
  programTest,
  workspace,
} from "./program";

programTest(
  "a project's files are added, found, opened, discussed and made available to agents",
  async () => {
    scriptAgent("read", answers);
    await press("Connect Claude");
    await page.getByRole("textbox", { name: "Your question" }).waitFor();
    await visit("projects/new");
    await page.getByRole("textbox", { name: "Name" }).fill("Garden");
    await press("Create the project");

    writeFileSync(join(home, "Lease.txt"), "The rent is 840 crowns.");
    choose(join(home, "Lease.txt"));
    await press("Add a file");
    await page.getByRole("button", { name: /^Lease\.txt/ }).press("Enter");
    const copy = join(home, "Documents/Tavrel/Garden/Lease.txt");
    await expect.poll(() => desktop.map(({ target }) => target), { timeout }).toContain(copy);

    await press("More for Lease.txt");
    await page.getByRole("menuitem", { name: "Let agents use it" }).press("Enter");
    await page.getByText("Agents know Lease.txt now").waitFor();
    await page.getByRole("button", { name: /^Lease\.txt Agents know it/ }).waitFor();
    await press("More for Lease.txt");
    await page.getByRole("menuitem", { name: "What agents know" }).press("Enter");
    await page.getByText("The rent is 840 crowns.").waitFor();
    await press("Done");

    const invoices = join(home, "Documents/Tavrel/Garden/Invoices/2025");
    mkdirSync(invoices, { recursive: true });
    writeFileSync(join(invoices, "Water.txt"), "12");
    await press("Find a file");
    await page.getByRole("button", { name: /^Invoices/ }).press("Enter");
    await page.getByRole("heading", { name: "Invoices" }).waitFor();
    await page.getByRole("searchbox").fill("wat");
    await press("More for Water.txt");
    await page.getByRole("menuitem", { name: "Ask about it" }).press("Enter");
    await page.getByRole("button", { name: "Remove Water.txt" }).waitFor();
  },
  300_000,
);

programTest(
  "unsaved changes to a project's card are kept, and saved with the project",
  async () => {
    const decisions = page.getByRole("textbox", { name: "Decisions" });
    const edit = async () => {
      await visit("projects");
      await press("More for Garden");
      await page.getByRole("menuitem", { name: "Edit" }).press("Enter");
      await decisions.waitFor();
    };
    await edit();
    await decisions.fill("Only roses");
    await edit();
    expect(await decisions.inputValue()).toBe("Only roses");
    await press("Save");
    await press("Edit");
    await expect.poll(() => decisions.inputValue(), { timeout }).toBe("Only roses");
  },
  300_000,
);

programTest(
  "an agent's note that the user has edited counts as the user's own",
  async () => {
    const [{ id: projectId }] = (await workspace("bootstrap", {})).projects;
    const note = {
      id: "note",
      text: "Water on Mondays",
      source: "agent",
      onlyFor: "somebody",
      scope: "project",
      projectId,
    };
    await workspace("save", { kind: "memory", value: note });
    await visit(`projects/${projectId}`);
    await page.getByRole("button", { name: /^Water on Mondays by an agent/ }).press("Enter");
    await page.getByRole("textbox", { name: "What should they remember?" }).fill("Water on Fridays");
    await press("Save");
    await page.getByRole("button", { name: /^Water on Fridays by you/ }).waitFor();
    const remembered: { id: string }[] = await workspace("remembered", { projectId });
    const saved = remembered.find(({ id }) => id === note.id);
    expect(saved).toMatchObject({ text: "Water on Fridays" });
    expect(saved).not.toHaveProperty("onlyFor");
  },
  300_000,
);

programTest(
  "after a chat's summary was deleted, a later one is shown",
  async () => {
    const [{ id: projectId }] = (await workspace("bootstrap", {})).projects;
    const keep = async (text: string) => {
      const value = { id: "summary-cups", text, generated: true, sources: ["cups"], scope: "project", projectId };
      await workspace("save", { kind: "memory", value });
      await visit("plan");
      await page.getByRole("heading", { name: "Tasks" }).waitFor();
      await visit(`projects/${projectId}`);
      await page.getByRole("tab", { name: /^Earlier work/ }).click();
      await page.getByText(text).waitFor();
    };
    await keep("Twelve cups");
    await page.getByRole("button", { name: "More for Twelve cups" }).press("Enter");
    await page.getByRole("menuitem", { name: "Forget it" }).press("Enter");
    await page.getByText("Twelve cups").waitFor({ state: "detached" });
    // Closes the notice, after which there is no undo.
    await page.evaluate(() => window.dispatchEvent(new Event("beforeunload")));
    const ids = async () => (await workspace("remembered", { projectId })).map(({ id }: { id: string }) => id);
    await expect.poll(ids, { timeout }).not.toContain("summary-cups");
    await keep("Thirteen cups");
  },
  300_000,
);
