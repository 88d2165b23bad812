import { expect, test, vi } from "vitest";
import {
  type ToolServer,
  validateServer,
  parseCommand,
  parseVariables,
  removeServer,
  saveServer,
  formatCommand,
  formatVariables,
} from "./servers";

const call = vi.hoisted(() => vi.fn());
vi.mock("../../bridge/call", () => ({ call }));

test("formatted commands and variables are parsed back unchanged", () => {
  const command = { command: "npx", args: ["-y", "server", "/home/ann/My files", "", '{"level": 2}'] };
  expect(parseCommand(formatCommand(command))).toEqual(command);
  expect(parseCommand('npx server --folder="/home/ann/My files"').args).toEqual([
    "server",
    "--folder=/home/ann/My files",
  ]);
  expect(parseCommand(`npx server --settings='{"level":2}'`).args).toEqual(["server", '--settings={"level":2}']);
  const none = { command: "", args: [] };
  expect(parseCommand("  ")).toEqual(none);
  expect(formatCommand(none)).toBe("");
  const variables = { TOKEN: "a=b", EMPTY: "" };
  expect(parseVariables(formatVariables(variables))).toEqual(variables);
});

test("a server that no agent could use is rejected", () => {
  const server = { name: "Shop", command: "serve", args: ['{"level": 2}'], env: { TOKEN: "a-b" } };
  expect(() => validateServer(server)).not.toThrow();
  expect(() => validateServer({ ...server, args: ["/home/ann/Ann's shop"] })).toThrow();
  expect(() => validateServer({ ...server, env: { "MY-TOKEN": "a" } })).toThrow();
});

test("simultaneous changes to several servers are all saved", async () => {
  const shown: ToolServer[] = ["shop", "notes", "web"].map((name) => ({ args: [name], command: "serve", name }));
  let stored = JSON.stringify({ id: "mcp-servers", servers: shown });
  call.mockImplementation(async (_, { action, payload }) => {
    // The back end returns the members sorted by name.
    if (action === "save")
      stored = JSON.stringify(payload.value, ["args", "command", "enabled", "id", "name", "servers"]);
    return { lists: { settings: { records: [JSON.parse(stored)] } } };
  });
  const [shop, notes, web] = shown as [ToolServer, ToolServer, ToolServer];
  await Promise.all([
    saveServer({ ...shop, enabled: true }, shop),
    saveServer({ ...shop, enabled: false }, shop),
    saveServer({ ...web, name: "site" }, web),
    removeServer(notes),
    saveServer(notes),
  ]);
  expect(JSON.parse(stored).servers).toEqual([{ ...shop, enabled: false }, { ...web, name: "site" }, notes]);
});
