// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Account, Agent, Organization } from "../../bridge/records";
import { canServe, choiceOf, routeOf, withAnswering } from "./sending";

test.each([
  ["kept", { accountId: "kept", model: "large" }],
  ["gone", { accountId: "auto", model: "" }],
  ["signed out", { accountId: "auto", model: "" }],
])("a chat for which the account “%s” was chosen goes on with %j", (accountId, route) => {
  const accounts = [
    { id: "kept", status: "connected" },
    { id: "signed out", status: "disconnected" },
  ] as Account[];
  const organization = { chatChoice: { accountId, model: "large" } } as Organization;
  expect(routeOf(choiceOf(organization, accounts), undefined, undefined, accounts)).toEqual(route);
});

test("a file goes to an account that takes it, unless the person has chosen another one", () => {
  const accounts = [{ id: "local", method: "ollama", status: "connected", models: ["llama"] }] as Account[];
  const chat = { accountId: "local", type: "native" } as const;
  expect(routeOf({}, undefined, chat, accounts).accountId).toBe("local");
  expect(routeOf({}, undefined, chat, accounts, true).accountId).toBe("auto");
  expect(routeOf({ accountId: "local" }, undefined, chat, accounts, true).accountId).toBe("local");
});

test("a chat leaves an account that can't do what its agent may", () => {
  const [local, codex, claude] = ["ollama", "codex", "claude-code"].map(
    (method) => ({ id: method, method }) as Account,
  );
  const may = (permission: Agent["permission"]) =>
    [local, codex, claude].filter((one) => canServe(one!, { permission } as Agent, ["claude-code"]));
  expect(may("read-only")).toEqual([local, codex, claude]);
  expect(may("full")).toEqual([codex, claude]);
  expect(may("ask")).toEqual([claude]);
});

test.each<[string, Partial<Agent>, object]>([
  ["no account of its own", { accountId: "auto" }, { accountId: "claude", effort: "high" }],
  [
    "this account and a model",
    { accountId: "claude", model: "opus" },
    { accountId: "claude", model: "opus", effort: "high" },
  ],
])("an effort is stored with who answers, and leaves an agent that has %s its account", (_, agent, stored) => {
  const accounts = [{ id: "claude", status: "connected" }] as Account[];
  const chatChoice = withAnswering({ effort: "high" }, agent as Agent, "claude");
  expect(chatChoice).toEqual(stored);
  expect(choiceOf({ chatChoice } as Organization, accounts, agent as Agent)).toEqual({ effort: "high" });
});
