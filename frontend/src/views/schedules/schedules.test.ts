// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Account, Agent } from "../../bridge/records";
import { type Schedule, withAccount } from "./schedules";

test("a schedule names a connected account where its agent leaves it open", () => {
  const accounts = [
    { id: "old", method: "claude-code", status: "not-configured" },
    { id: "key", method: "api", status: "connected" },
    { id: "claude", method: "claude-code", status: "connected" },
  ] as Account[];
  const chosen = (agent: Partial<Agent>, accountId = "") =>
    withAccount({ accountId } as Schedule, agent as Agent, accounts).accountId;
  expect(chosen({})).toBe("claude");
  expect(chosen({ accountId: "key" })).toBe("");
  expect(chosen({}, "key")).toBe("key");
});
