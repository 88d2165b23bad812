// @vitest-environment node
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { commands } from "../src/bridge/commands";

// What the back end can do and what it obeys is offered by some page. Here stands what is not, and why.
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

  "account duplicateOf": "kept by the app: a second account of the same person is refused with a sentence",
  "account verifiedIdentityBinding": "kept by the app: who has signed in",
  "account verifiedIdentityGroup": "kept by the app: who has signed in",
  "board styleCards": "kept by the app: whether the words of a board's style are still up to date",
  "brand logoPosition": "said to an agent, who looks after how a project looks",
  "project workSlug": "kept by the app: the name of its folder",
  "schedule dispatchPrevious": "kept by the app while one begins",
  "schedule retryDate": "kept by the app while one begins",
};

const readAll = (folder: string, wanted: RegExp) =>
  readdirSync(folder, { recursive: true, encoding: "utf8" })
    .filter((path) => wanted.test(path))
    .map((path) => readFileSync(join(folder, path), "utf8"));

/** Without what only describes a record: a member that nobody writes or reads is not offered. */
const withoutTypes = (code: string) =>
  code.replace(/\/\*[^]*?\*\//g, "").replace(/^\s*(?:readonly )?\w+\??: .*;$/gm, "");

const pages = readAll("src", /^(?!.*(\.test\.|commands\.ts)).*\.tsx?$/)
  .map(withoutTypes)
  .join("\n");
const backEnd = readAll("../src", /\.(cpp|h)$/).join("\n");

const found = (pattern: RegExp) => [...backEnd.matchAll(pattern)].map(([, ...groups]) => groups as string[]);

function* everything(): Generator<[name: string, isOffered: boolean]> {
  const isSaid = (text: string) => ['"', "`"].some((quote) => pages.includes(quote + text));
  for (const command of Object.keys(commands)) yield [`command ${command}`, isSaid(`${command}"`)];
  for (const [command, actions] of found(/\{"(\w+)",\s*action_and_payload,\s*Actions\{"[^"]*",([^]*?)\}\}\}/g))
    for (const [, action] of actions!.matchAll(/\{"(\w+)"/g)) yield [`${command} ${action}`, isSaid(`${action}"`)];
  for (const [row] of [
    ...found(/Table::settings,\s*"([\w:-]+)"/g),
    ...found(/Table::settings,\s*\{\.id_prefix = "([\w:-]+)"/g),
  ])
    yield [`row ${row}`, isSaid(row!)];
  const records = "agent|project|account|schedule|workflow|channel|board|routing|brand|profile";
  const reading = `base::(?:text|flag|texts|array|integer|member|is_text|optional_text)\\(\\s*\\*?(${records}),\\s*"(\\w+)"`;
  for (const [record, member] of found(new RegExp(reading, "g")))
    yield [`${record} ${member}`, new RegExp(`\\b${member}\\b`).test(pages)];
}

test("what the back end does and obeys is offered by a page", () => {
  const all = new Map(everything());
  expect(all.size).toBeGreaterThan(300);
  const missing = [...all].filter(([name, isOffered]) => !isOffered && !(name in withoutPage));
  const help = "Let a page write, show or call these, or say in the table why none does";
  expect(
    missing.map(([name]) => name),
    help,
  ).toEqual([]);
  const offered = Object.keys(withoutPage).filter((name) => all.get(name));
  expect(offered, "These are offered by now: take them out of the table").toEqual([]);
});
