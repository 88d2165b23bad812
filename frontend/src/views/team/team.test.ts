import { expect, test } from "vitest";
import type { Account, Agent } from "../../bridge/records";
import { routesOf } from "./team";

const account = (id: string) => ({ id, method: "claude-code", status: "connected", models: ["opus"] }) as Account;
const agent = (id: string, more: Partial<Agent> = {}) => ({ id, name: id, ...more }) as Agent;
const own = { accountId: "a", model: "opus" };

test("an account and a model must be chosen only if several accounts are suitable", () => {
  const cases: [lead: Agent, worker: Agent, accounts: string[], expected: object][] = [
    [agent("ada"), agent("ben"), ["a"], { ada: { accountId: "a", model: "" } }],
    [agent("ada"), agent("ben"), ["a", "b"], { ada: null }],
    [agent("ada", own), agent("ben"), ["a", "b"], {}],
    [agent("ada", own), agent("ben", { accountId: "b" }), ["a", "b"], { ben: { accountId: "b", model: "" } }],
  ];
  for (const [lead, worker, accounts, expected] of cases)
    expect(routesOf(lead, [worker], accounts.map(account), {})).toEqual(expected);
  expect(routesOf(agent("ada"), [], ["a", "b"].map(account), { ada: own })).toEqual({ ada: own });
});
