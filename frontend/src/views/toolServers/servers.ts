import { call } from "../../bridge/call";
import type { Setting } from "../../bridge/records";
import { changeSetting } from "../../bridge/workspace";

/** A program that gives agents more tools. Stored in the setting "mcp-servers". */
export interface ToolServer {
  name: string;
  command: string;
  args?: string[];
  env?: Record<string, string> | null;
  enabled?: boolean;
  agents?: "all" | string[];
}

interface FoundServer extends ToolServer {
  from: "claude-code" | "codex";
}

export interface TestResult {
  ok: true;
  server: { name?: string; version?: string; title?: string } | null;
  tools: { name: string; description: string }[];
}

declare module "../../bridge/commands" {
  interface Results {
    mcp_test: TestResult;
  }
}
declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    ownServers: { payload: object; result: FoundServer[] };
  }
}

const rowId = "mcp-servers";

export const serversIn = (settings: Setting[]): ToolServer[] => {
  const servers = settings.find(({ id }) => id === rowId)?.servers;
  return Array.isArray(servers) ? (servers as ToolServer[]) : [];
};

const changeServers = (change: (servers: ToolServer[]) => ToolServer[]) =>
  changeSetting(rowId, (stored) => ({ servers: change(serversIn([stored])) }));

/** Whether both are the same server. Servers have no ids, and turning one on or off doesn't change it. */
const isSame = (one: ToolServer, other?: ToolServer) =>
  JSON.stringify({ ...one, enabled: undefined }) === JSON.stringify({ ...other, enabled: undefined });

/** Adds a server, or replaces its earlier version. */
export const saveServer = (server: ToolServer, before?: ToolServer) =>
  changeServers((servers) =>
    servers.some((one) => isSame(one, before))
      ? servers.map((one) => (isSame(one, before) ? server : one))
      : [...servers, server],
  );

export const removeServer = (server: ToolServer) =>
  changeServers((servers) => servers.filter((one) => !isSame(one, server)));

export const testServer = (server: ToolServer) => call("mcp_test", { server });

/** Parses a command line. Double and single quotes keep words together. */
export function parseCommand(text: string): { command: string; args: string[] } {
  const words = [...text.matchAll(/(?:"[^"]*"|'[^']*'|\S)+/g)].map(([word]) =>
    word.replace(/"([^"]*)"|'([^']*)'/g, (_, double?: string, single?: string) => double ?? single ?? ""),
  );
  return { command: words[0] ?? "", args: words.slice(1) };
}

/** Quotes a word if necessary. Ignores single quotes: a server with one in its words can't be started. */
function quoted(word: string) {
  if (word.includes('"')) return `'${word}'`;
  return /\s/.test(word) || !word ? `"${word}"` : word;
}

export const formatCommand = ({ command, args = [] }: Pick<ToolServer, "command" | "args">) =>
  command && [command, ...args].map(quoted).join(" ");

/** Parses variables, one per line in the form NAME=value. */
export const parseVariables = (text: string) =>
  Object.fromEntries(
    text
      .split("\n")
      .map((line) => line.trim())
      .filter(Boolean)
      .map((line) => {
        const at = line.indexOf("=");
        return at < 0 ? [line, ""] : [line.slice(0, at).trim(), line.slice(at + 1).trim()];
      }),
  );

export const formatVariables = (variables?: Record<string, string> | null) =>
  Object.entries(variables ?? {})
    .map(([name, value]) => `${name}=${value}`)
    .join("\n");

/** Throws if the server has words or variables with which no agent would get it, so that the user learns it at once. */
export function validateServer({ command, args = [], env }: ToolServer) {
  const variables = Object.entries(env ?? {});
  const words = [command, ...args, ...variables.map(([, value]) => value)];
  if (words.some((word) => word.includes("'")) || variables.some(([name]) => /\W/.test(name)))
    throw new Error("Enter the program that starts the server");
}
