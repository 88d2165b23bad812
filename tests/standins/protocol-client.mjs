// Calls a tool server through the official client of its protocol, which checks every answer: PROGRAM MODE…
// Reads the arguments for each tool from standard input, and prints the answers.
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";

const require = createRequire(new URL("../../frontend/package.json", import.meta.url));
const { Client } = require("@modelcontextprotocol/sdk/client/index.js");
const { StdioClientTransport } = require("@modelcontextprotocol/sdk/client/stdio.js");

const [command, ...args] = process.argv.slice(2);
const calls = JSON.parse(readFileSync(0, "utf8"));
const client = new Client({ name: "test", version: "1" });
await client.connect(new StdioClientTransport({ command, args, env: process.env }));
const answers = {};
for (const { name } of (await client.listTools()).tools)
  answers[name] = await client.callTool({ name, arguments: calls[name] });
await client.close();
console.log(JSON.stringify(answers));
