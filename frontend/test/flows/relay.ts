import { type ChildProcess, spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { afterAll, beforeAll } from "vitest";

// Relay service for the program, for phones on other networks. Has to be imported before `program`.
let relay: ChildProcess;

beforeAll(async () => {
  relay = spawn("node", ["../tests/phone/relay/relay.mjs"], { stdio: ["ignore", "pipe", "inherit"] });
  const address = await new Promise((found) => createInterface({ input: relay.stdout! }).once("line", found));
  process.env.TAVREL_TEST_REDIRECTS = `relay=${address}`;
});

afterAll(() => void relay.kill());
