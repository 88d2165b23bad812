import { expect, test, vi } from "vitest";
import {
  type ToolServer,
  checkWords,
  readCommand,
  readVariables,
  removeServer,
  saveServer,
  writeCommand,
  writeVariables,
} from "./servers";

const call = vi.hoisted(() => vi.fn());
vi.mock("../../bridge/call", () => ({ call }));

test("a command and its variables are read as they are written", () => {
  const command = { command: "npx", args: ["-y", "server", "/home/ann/My files", "", '{"level": 2}'] };
  expect(readCommand(writeCommand(command))).toEqual(command);
  expect(readCommand('npx server --folder="/home/ann/My files"').args).toEqual([
    "server",
    "--folder=/home/ann/My files",
  ]);
  expect(readCommand(`npx server --settings='{"level":2}'`).args).toEqual(["server", '--settings={"level":2}']);
  const none = { command: "", args: [] };
  expect(readCommand("  ")).toEqual(none);
  expect(writeCommand(none)).toBe("");
  const variables = { TOKEN: "a=b", EMPTY: "" };
  expect(readVariables(writeVariables(variables))).toEqual(variables);
});

test("a server that no agent would get is not saved", () => {
  const server = { name: "Shop", command: "serve", args: ['{"level": 2}'], env: { TOKEN: "a-b" } };
  expect(() => checkWords(server)).not.toThrow();
  expect(() => checkWords({ ...server, args: ["/home/ann/Ann's shop"] })).toThrow();
  expect(() => checkWords({ ...server, env: { "MY-TOKEN": "a" } })).toThrow();
});

test("servers that are switched, changed and removed at once are what the person made of them", async () => {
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
