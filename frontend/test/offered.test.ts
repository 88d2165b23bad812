// @vitest-environment node
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { commands } from "../src/bridge/commands";

// Everything that the back end can do, and each setting that it reads, has to be used by a page. These are the
// exceptions, with the reason.
const withoutPage: Record<string, string> = {
  "command open_link": "pages open what leads out with `open_web_link`",

  "promotion_media_action job": "`jobs` has all of them, and events tell how far each is",
  "workspace_call assignConversations": "`organizeMany` does it and has a way back",
  "workspace_call deleteConversation": "`deleteConversations` takes one as well",
  "workspace_call exportPreview": "`export_conversation` saves what this shows",
  "workspace_call startupTimes": "for developers who measure a start",
  "workspace_call taskEvents": "`task` brings a run's steps along",
  "workspace_folder_action browse": "the system's own window chooses folders",
  "browser_pane close": "a page that shows no browser any more asks for no pictures, and that is all it needs",
  "browser_pane state": "each picture comes with it",
  "todo_action directory": "the page has the records themselves",
  "todo_action templates": "the page has the records themselves",
  "todo_action schedules": "the page has the records themselves",
  "plan_action restore": "an earlier text is saved anew, beside which the person has seen today's",

  "row automatic-backups": "`backupPolicy` reads and `saveBackupPolicy` writes it",
  "row browser-downloads": "`browser_downloads` reads and writes it",
  "row connection-snapshot:": "kept by the app: what agents know of the person's GitHub",
  "row files-root": "whoever chose one in an earlier version keeps it; today each project has its folder",
  "row local-preferences": "kept by the app: what copies bring back of the window's state",
  "row mobile-tailscale": "`mobile_action` reads and writes it",
  "row promo-reference-": "pages know these rows by their `kind`",
  "row promotion-account:": "pages know these rows by their `kind`",
  "row seed-complete": "kept by the app: the first start is over",
  "row startup-times": "kept by the app, for developers who measure a start",
  "row workspace-folder": "`workspace_folder_action` reads and writes it",
};

const readAll = (folder: string, wanted: RegExp) =>
  readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((path) => wanted.test(path))
    .map((path) => readFileSync(join(folder, path), "utf8"));

const pages = readAll("src", /^(?!.*(\.test\.|commands\.ts)).*\.tsx?$/).join("\n");
const backEnd = readAll("../src", /\.(cpp|h)$/).join("\n");

const found = (pattern: RegExp) => [...backEnd.matchAll(pattern)].map(([, ...groups]) => groups as string[]);

function* everything(): Generator<[name: string, isOffered: boolean]> {
  const isSaid = (text: string) => ['"', "`"].some((quote) => pages.includes(quote + text));
  for (const command of Object.keys(commands)) yield [`command ${command}`, isSaid(`${command}"`)];
  const actions = found(/\{"(\w+)",\s*action_and_payload,\s*Actions\{"[^"]*",([^]*?)\}\}\}/g).flatMap(
    ([command, rows]) => [...rows!.matchAll(/\{"(\w+)"/g)].map(([, action]) => [command!, action!] as const),
  );
  // If several commands have an action with this name, the pages' code doesn't tell which one they call.
  const isShared = (name: string) => actions.filter(([, action]) => action === name).length > 1;
  for (const [command, action] of actions) if (!isShared(action)) yield [`${command} ${action}`, isSaid(`${action}"`)];
  for (const [row] of [
    ...found(/Table::settings,\s*"([\w:-]+)"/g),
    ...found(/Table::settings,\s*\{\.id_prefix = "([\w:-]+)"/g),
  ])
    yield [`row ${row}`, isSaid(row!)];
}

test("what the back end does and obeys is offered by a page", () => {
  const all = new Map(everything());
  expect(all.size).toBeGreaterThan(200);
  const missing = [...all].filter(([name, isOffered]) => !isOffered && !(name in withoutPage));
  const help = "Let a page write, show or call these, or say in the table why none does";
  expect(
    missing.map(([name]) => name),
    help,
  ).toEqual([]);
  const offered = Object.keys(withoutPage).filter((name) => all.get(name));
  expect(offered, "These are offered by now: take them out of the table").toEqual([]);
});
