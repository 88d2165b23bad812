import { type ChildProcess, spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { afterAll, beforeAll } from "vitest";

// A relay service for the program. Whoever imports this before `program` has phones on other networks.
let relay: ChildProcess;

beforeAll(async () => {
  relay = spawn("node", ["../tests/phone/relay/relay.mjs"], { stdio: ["ignore", "pipe", "inherit"] });
  const address = await new Promise((found) => createInterface({ input: relay.stdout! }).once("line", found));
  process.env.TAVREL_TEST_REDIRECTS = `relay=${address}`;
});

afterAll(() => void relay.kill());
