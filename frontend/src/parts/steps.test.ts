import { expect, test } from "vitest";
import { readDiff } from "./diff";
import { readStep } from "./steps";
import { readToolWish } from "./toolInput";

test.each([
  ["terminal", "npm test", "Runs npm test"],
  ["terminal", "/bin/bash -lc 'echo \"a\" > b'", 'Runs echo "a" > b'],
  ["terminal", "/bin/bash -lc 'cat long…", "Runs cat long…"],
  ["terminal", "/usr/bin/zsh -lc ls", "Runs ls"],
  ["file", "Edit /home/me/shop/src/prices.ts", "Changes …/src/prices.ts"],
  ["file", "add notes.md", "Writes notes.md"],
  ["read", "Grep total", "Looks for total"],
  ["read", "/home/me/a.txt", "Reads /home/me/a.txt"],
  ["web", "Search: train times", "Searches the web for train times"],
  ["tool", "TodoWrite", "Updates the plan "],
  ["tool", "mcp__tavrel_history · search_history", "Looks into earlier chats "],
  ["tool", "tavrel_folder · read_file", "Looks into your files "],
  ["tool", "mcp__shop · list_open_orders", " shop · list open orders"],
  ["something new", "says itself", " says itself"],
])("a step of kind %s, “%s”, reads “%s”", (kind, text, words) => {
  const { doing, subject } = readStep({ kind, text, at: 0 });
  expect(`${doing} ${subject}`).toBe(words);
});

test.each([
  ["Bash", { command: "rm -r out", description: "Clear the output" }, "wants to run a command", "Clear the output"],
  ["Write", { file_path: "/a/b.md", content: "Hi" }, "wants to write a file", "/a/b.md"],
  ["mcp__mail__send", { to: "x@example.org" }, "wants to use a tool", "mail · send"],
  [null, [1], "wants to use a tool", ""],
])("what an agent asks for is put into words: %s", (tool, input, wish, target) => {
  expect(readToolWish(tool, JSON.stringify(input, null, 2))).toMatchObject({ wish, target });
});

test("a wanted change of a file shows what goes and what comes", () => {
  const input = { file_path: "/a/b.ts", old_string: "one\ntwo", new_string: "" };
  const [file] = readDiff(readToolWish("Edit", JSON.stringify(input)).diff!);
  expect(file).toMatchObject({ path: "/a/b.ts", added: 0, removed: 2 });
});

test.each([
  ["execute", { title: "make", kind: "execute", input: { command: "make" } }, "wants to run a command", "make"],
  ["execute", { title: "make all", kind: "execute", input: null }, "wants to run a command", "make all"],
  ["edit", { title: "Write a", changes: [{ path: "a", before: "", after: "new" }] }, "wants to change a file", "+new"],
  [null, { title: "Look it up", input: {} }, "wants to use a tool", "Look it up"],
])("what a program asks over the protocol shows all that there is to judge: %s %j", (tool, call, wish, shown) => {
  const read = readToolWish(tool, JSON.stringify({ locations: null, ...call }));
  expect(read.wish).toBe(wish);
  expect([read.target, read.code?.text, read.diff].join("\n")).toContain(shown);
});
