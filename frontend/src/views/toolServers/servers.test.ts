import { expect, test } from "vitest";
import { readCommand, readVariables, writeCommand, writeVariables } from "./servers";

test("a command and its variables are read as they are written", () => {
  const command = { command: "npx", args: ["-y", "server", "/home/ann/My files", ""] };
  expect(readCommand(writeCommand(command))).toEqual(command);
  expect(readCommand("  ")).toEqual({ command: "", args: [] });
  const variables = { TOKEN: "a=b", EMPTY: "" };
  expect(readVariables(writeVariables(variables))).toEqual(variables);
});
