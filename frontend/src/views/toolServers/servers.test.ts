import { expect, test } from "vitest";
import { checkWords, readCommand, readVariables, writeCommand, writeVariables } from "./servers";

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
