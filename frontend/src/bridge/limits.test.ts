import { expect, test } from "vitest";
import { takesWork } from "./limits";
import type { Account, Setting } from "./records";

const account = { id: "a", method: "codex", profile: "default" } as Account;
const row = (kind: string, more: object) =>
  ({ id: `${kind}:a`, configuration: { method: "codex", profile: "default" }, ...more }) as Setting;
const full = { primary: { usedPercent: 100, windowDurationMins: 300, resetsAt: 1100 } };

test.each([
  [false, row("account-limit", { status: "rejected", resetsAt: 1100, at: 900 })],
  [true, row("account-limit", { status: "rejected", resetsAt: 900, at: 800 })],
  [false, row("account-observation", { limits: [full] })],
  [true, row("account-observation", { limits: [full, {}] })],
  [false, row("account-observation", { authStatus: "expired" })],
])("an account takes work: %s, as %j tells", (isIt, told) => {
  expect(takesWork(account, [told], 1000)).toBe(isIt);
});
