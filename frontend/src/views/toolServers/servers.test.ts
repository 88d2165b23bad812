import { expect, test } from "vitest";
import { readCommand, readVariables, writeCommand, writeVariables } from "./servers";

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
