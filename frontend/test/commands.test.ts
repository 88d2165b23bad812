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

const folder = "../build";
const built = (existsSync(folder) ? readdirSync(folder, { recursive: true }) : [])
  .map((path) => join(folder, String(path)))
  .filter((path) => path.endsWith("/tavrel-headless") && statSync(path).isFile());
const newest = built.sort((left, right) => statSync(right).mtimeMs - statSync(left).mtimeMs)[0];

test.skipIf(!newest)(
  `calls fit the back end's command table${newest ? "" : " (skipped: no built tavrel-headless)"}`,
  () => {
    const table: Row[] = JSON.parse(execFileSync(newest!, ["--commands"], { encoding: "utf8" }));
    expect(table).not.toHaveLength(0);
    const known: Record<string, Record<string, string>> = commands;
    for (const { name, arguments: keys } of table) {
      const expected = Object.fromEntries(keys.map(({ key, kind, optional }) => [key, kind + (optional ? "?" : "")]));
      expect(known[name], name).toEqual(expected);
    }
  },
);
