// @vitest-environment node
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { commands } from "../src/bridge/commands";

// Everything that the back end can do, and each setting that it reads, has to be used by a page. These are the
// exceptions, with the reason.
const exceptions: Record<string, string> = {
  "command open_link": "pages open links with `open_web_link`",

  "promotion_media_action job": "`jobs` returns all of them, and events report their progress",
  "workspace_call assignConversations": "`organizeMany` does the same and can be undone",
  "workspace_call deleteConversation": "`deleteConversations` also deletes a single one",
  "workspace_call exportPreview": "`export_conversation` saves the same text",
  "workspace_call startupTimes": "for developers who measure the startup time",
  "workspace_call taskEvents": "`task` includes the steps of a run",
  "workspace_folder_action browse": "folders are chosen in the system's dialog",
  "browser_pane close": "a page that no longer shows the browser just stops requesting pictures",
  "browser_pane state": "each picture includes it",
  "todo_action directory": "the page has the records",
  "todo_action templates": "the page has the records",
  "todo_action schedules": "the page has the records",
  "plan_action restore": "an earlier version is saved again with `save`, after a comparison with the current one",

  "row automatic-backups": "`backupPolicy` reads and `saveBackupPolicy` writes it",
  "row browser-downloads": "`browser_downloads` reads and writes it",
  "row connection-snapshot:": "internal: what agents know of the user's GitHub",
  "row files-root": "still applies if an earlier version has set it; now each project has its own folder",
  "row local-preferences": "internal: the interface state that backups restore",
  "row mobile-tailscale": "`mobile_action` reads and writes it",
  "row promo-reference-": "pages find these rows by their `kind`",
  "row promotion-account:": "pages find these rows by their `kind`",
  "row seed-complete": "internal: the first start is complete",
  "row startup-times": "internal: for developers who measure the startup time",
  "row workspace-folder": "`workspace_folder_action` reads and writes it",
};

const readAll = (folder: string, wanted: RegExp) =>
  readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((path) => wanted.test(path))
    .map((path) => readFileSync(join(folder, path), "utf8"));

const pages = readAll("src", /^(?!.*(\.test\.|commands\.ts)).*\.tsx?$/).join("\n");
const backEnd = readAll("../src", /\.(cpp|h)$/).join("\n");

const found = (pattern: RegExp) => [...backEnd.matchAll(pattern)].map(([, ...groups]) => groups as string[]);

function* backEndFeatures(): Generator<[name: string, isUsed: boolean]> {
  const isMentioned = (text: string) => ['"', "`"].some((quote) => pages.includes(quote + text));
  for (const command of Object.keys(commands)) yield [`command ${command}`, isMentioned(`${command}"`)];
  const actions = found(/\{"(\w+)",\s*action_and_payload,\s*Actions\{"[^"]*",([^]*?)\}\}\}/g).flatMap(
    ([command, rows]) => [...rows!.matchAll(/\{"(\w+)"/g)].map(([, action]) => [command!, action!] as const),
  );
  // If several commands have an action with this name, the pages' code doesn't tell which one they call.
  const isShared = (name: string) => actions.filter(([, action]) => action === name).length > 1;
  for (const [command, action] of actions)
    if (!isShared(action)) yield [`${command} ${action}`, isMentioned(`${action}"`)];
  for (const [row] of [
    ...found(/Table::settings,\s*"([\w:-]+)"/g),
    ...found(/Table::settings,\s*\{\.id_prefix = "([\w:-]+)"/g),
  ])
    yield [`row ${row}`, isMentioned(row!)];
}

test("every command, action and setting of the back end is used by a page", () => {
  const all = new Map(backEndFeatures());
  expect(all.size).toBeGreaterThan(200);
  const missing = [...all].filter(([name, isUsed]) => !isUsed && !(name in exceptions));
  const help = "Use these in a page, or add them to `exceptions` with the reason";
  expect(
    missing.map(([name]) => name),
    help,
  ).toEqual([]);
  const used = Object.keys(exceptions).filter((name) => all.get(name));
  expect(used, "These are used now: remove them from `exceptions`").toEqual([]);
});
