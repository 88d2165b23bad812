// @vitest-environment node
import { execFileSync } from "node:child_process";
import { existsSync, readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { commands } from "../src/bridge/commands";

interface Row {
  name: string;
  arguments: { key: string; kind: string; optional: boolean }[];
}

/** Returns the path of the program under test, or else of the newest one in a build folder. */
function findProgram(): string | undefined {
  if (process.env.TAVREL_PROGRAM) return process.env.TAVREL_PROGRAM;
  const folder = "../build";
  const built = (existsSync(folder) ? readdirSync(folder) : [])
    .map((type) => join(folder, type, "tavrel-headless"))
    .filter((path) => existsSync(path));
  return built.sort((left, right) => statSync(right).mtimeMs - statSync(left).mtimeMs)[0];
}
const program = findProgram();

test.skipIf(!program)(
  `calls fit the back end's command table${program ? "" : " (skipped: no built tavrel-headless)"}`,
  () => {
    const table: Row[] = JSON.parse(execFileSync(program!, ["--commands"], { encoding: "utf8" }));
    expect(table).not.toHaveLength(0);
    const known: Record<string, Record<string, string>> = commands;
    for (const { name, arguments: keys } of table) {
      const expected = Object.fromEntries(keys.map(({ key, kind, optional }) => [key, kind + (optional ? "?" : "")]));
      expect(known[name], name).toEqual(expected);
    }
  },
);
