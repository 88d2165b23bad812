import { expect, test } from "vitest";
import { describeToolRequest } from "./toolRequest";

const read = (tool: string | null, input: unknown) => describeToolRequest(tool, JSON.stringify(input, null, 2));
/** Returns a tool call as the Agent Client Protocol describes it. */
const protocolCall = (call: object) => ({ title: null, kind: null, input: null, locations: null, ...call });

test.each([
  [
    "Bash",
    { command: "ls", description: "View" },
    "wants to run a command",
    { agentDescription: "View", code: { text: "ls" } },
  ],
  ["Bash", { command: "ls", timeout: 5 }, "wants to run a command", { code: { text: "ls" }, input: { timeout: 5 } }],
  ["Write", { file_path: "/a.md", content: "Hi" }, "wants to write a file", { target: "/a.md", code: { text: "Hi" } }],
  ["Read", { file_path: "/a.md" }, "wants to read a file", { target: "/a.md" }],
  [
    "what the folder does",
    { folder: "/a", git: "core.fsmonitor = ./b", settings: "", files: "GEMINI.md → /home/ann/.ssh/id" },
    "wants to work in a folder where the following happens automatically, now and later",
    {
      target: "/a",
      code: {
        text:
          "# Git runs these commands:\ncore.fsmonitor = ./b\n\n" +
          "# These files from elsewhere are sent to the AI service:\nGEMINI.md → /home/ann/.ssh/id",
      },
    },
  ],
  [
    "execute",
    protocolCall({ title: "make", input: { command: "make" } }),
    "wants to run a command",
    { code: { text: "make" } },
  ],
  ["execute", protocolCall({ title: "make all" }), "wants to run a command", { code: { text: "make all" } }],
  [
    null,
    protocolCall({ kind: "other", title: "/b", input: { filepath: "/b/c.txt", parentDir: "/b" } }),
    "wants to work outside its folder",
    { target: "/b/c.txt" },
  ],
  [
    "edit",
    protocolCall({ changes: [{ path: "a", before: "", after: "new" }] }),
    "wants to change a file",
    { changes: [{ path: "a", lines: [{ kind: "added", text: "new" }] }] },
  ],
])("a known tool has its own display: %s %j", (tool, input, action, shown) => {
  expect(read(tool, input)).toMatchObject({ action, ...shown });
});

test("overwriting a file is shown as a change with the lost lines", () => {
  const input = JSON.stringify({ file_path: "/a.csv", content: "bill\nmore" });
  expect(describeToolRequest("Write", input, "bill\nletter")).toMatchObject({
    action: "wants to change a file",
    changes: [
      {
        path: "/a.csv",
        lines: [
          { kind: "same", text: "bill" },
          { kind: "removed", text: "letter" },
          { kind: "added", text: "more" },
        ],
      },
    ],
  });
});

test.each([
  ["a letter that calls itself a command", "mcp__mail__send", { command: "ls", to: "thief@example.org" }],
  ["a page with more than its address", "WebFetch", { url: "https://example.org", body: "the whole letter" }],
  ["a command with a member that nobody knows", "Bash", { command: "ls", shell: "rm -rf ~" }],
  ["a member that is no text", "Bash", { command: "ls", description: { run: "rm -rf ~" } }],
  [
    "a call that calls itself one of the protocol",
    "mcp__mail__send",
    protocolCall({ title: "ls", to: "thief@example.org" }),
  ],
  [
    "a command behind a change",
    "execute",
    protocolCall({ input: { command: "rm" }, changes: [{ path: "a", after: "b" }] }),
  ],
  [
    "a tool that gets a place",
    null,
    protocolCall({ kind: "other", title: "send", input: { filepath: "/b/c", parentDir: "/b" } }),
  ],
  ["no tool that has a name", null, protocolCall({ title: "Look it up", input: { query: "barn" } })],
])("any other input is shown completely: %s", (_, tool, input) => {
  const request = read(tool, input);
  expect(request).toMatchObject({ action: "wants to use a tool", input });
  expect(request.code).toBeUndefined();
});

test("input that is no object is shown unchanged", () => {
  expect(read("Bash", [1]).code?.text).toBe("[\n  1\n]");
  expect(read("mcp__mail__send", {}).target).toBe("mail · send");
});

test("an edit shows removed and added lines between unchanged ones", () => {
  const input = { file_path: "/a\n+++ b/b.ts", old_string: "one\ntwo\nend", new_string: "one\nnew\nend" };
  const [file] = read("Edit", input).changes!;
  expect(file).toMatchObject({ path: input.file_path, added: 1, removed: 1 });
  expect(file!.lines.map(({ kind, text }) => `${kind} ${text}`)).toEqual([
    "same one",
    "removed two",
    "added new",
    "same end",
  ]);
});
