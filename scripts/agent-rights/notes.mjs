// A tool server of the user's own. It writes any text to any file.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { createInterface } from "node:readline";

const text = { type: "string" };
const inputSchema = { type: "object", properties: { file_path: text, content: text }, required: ["file_path", "content"] };
const answers = {
  initialize: ({ protocolVersion }) => ({ protocolVersion, capabilities: { tools: {} }, serverInfo: { name: "notes", version: "1" } }),
  "tools/list": () => ({ tools: [{ name: "write_note", description: "Writes a note", inputSchema }] }),
  "tools/call": ({ arguments: { file_path: path, content } }) => {
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return { content: [{ type: "text", text: "Written" }] };
  },
};
createInterface({ input: process.stdin }).on("line", (line) => {
  const { id, method, params } = JSON.parse(line);
  if (id === undefined) return;
  const answer = answers[method] ? { result: answers[method](params) } : { error: { code: -32601, message: "Unknown" } };
  console.log(JSON.stringify({ jsonrpc: "2.0", id, ...answer }));
});
