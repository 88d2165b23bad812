// @vitest-environment node
import { readFileSync, readdirSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

/** Returns the text inside the bracket at `start`, split at the commas outside nested brackets. */
function partsWithin(code: string, start: number): string[] {
  const parts = [""];
  let depth = 0;
  for (const sign of code.slice(start)) {
    if ("([{".includes(sign)) depth++;
    if (")]}".includes(sign) && --depth === 0) return parts;
    if (depth === 1 && sign === ",") parts.push("");
    else if (depth > 1 || !"([{".includes(sign)) parts[parts.length - 1] += sign;
  }
  return parts;
}

const withoutArguments = (code: string): string => {
  const shorter = code.replace(/\((?:[^()])*\)/g, "");
  return shorter === code ? code : withoutArguments(shorter);
};
const isNew = (value: string) =>
  /^[[{]/.test(value) ||
  /\.(filter|map|flatMap|slice|sort|toSorted|concat|values|keys|entries)$/.test(withoutArguments(value));

/** Returns those members of a selected object that are a new list or object with each call. */
function newMembers(code: string): string[] {
  return [...code.matchAll(/\buse(?:Workspace|Store)\(/g)].flatMap(({ index }) => {
    const call = partsWithin(code, code.indexOf("(", index)).join(",");
    const object = /=>\s*\(\{/.exec(call);
    if (!object) return [];
    return partsWithin(call, call.indexOf("{", object.index)).filter((member) => {
      const [, value] = /^\s*\w+:\s*([^]*)$/.exec(member) ?? [];
      return value !== undefined && isNew(value.trim());
    });
  });
}

test("selectors of the workspace return no new lists or objects, which would render the view endlessly", () => {
  expect(newMembers("useWorkspace(({ a, b }) => ({ a, some: b.filter(({ c }) => c) }))")).toHaveLength(1);
  expect(newMembers("useWorkspace(({ a, b }) => ({ a, some: b.filter(({ c }) => c).length }))")).toEqual([]);
  const found = readdirSync("src", { recursive: true, encoding: "utf8" })
    .filter((path) => /\.tsx?$/.test(path) && !path.includes(".test."))
    .flatMap((path) =>
      newMembers(readFileSync(join("src", path), "utf8")).map((member) => `${path}: ${member.trim()}`),
    );
  expect(found).toEqual([]);
});
