// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Account, Agent } from "../../bridge/records";
import { rights } from "./rights";

const accounts = [
  { id: "claude", alias: "Claude", method: "claude-code" },
  { id: "llama", alias: "Ollama", method: "ollama" },
  { id: "mistral", alias: "Mistral", method: "api" },
] as Account[];

test("an agent whose accounts can only answer is offered only that right", () => {
  const offered = (agent: Partial<Agent>, known = accounts) =>
    rights(agent as Agent, { accounts: known }).map(({ value }) => value);
  const all = ["read-only", "ask", "work", "full"];
  expect(offered({ accountId: "claude" })).toEqual(all);
  expect(offered({ accountId: "auto" })).toEqual(all);
  expect(offered({ accountId: "llama" })).toEqual(["read-only"]);
  expect(offered({ accountId: "llama", fallbackAccounts: ["claude"] })).toEqual(all);
  expect(offered({ accountId: "auto" }, accounts.slice(1))).toEqual(["read-only"]);
  expect(offered({}, []), "no account is connected yet").toEqual(all);
  // A right that was chosen before the account changed stays in the list.
  expect(offered({ accountId: "mistral", permission: "work" })).toEqual(["read-only", "work"]);
});
