import { expect, test } from "vitest";
import { limitResetsAt } from "./limits";
import type { Account, Setting } from "./records";

const account = { id: "a", method: "codex", profile: "default" } as Account;
const row = (kind: string, more: object) =>
  ({ id: `${kind}:a`, configuration: { method: "codex", profile: "default" }, ...more }) as Setting;

const window = (resetsAt: number | null, usedPercent = 100) => ({ usedPercent, windowDurationMins: 300, resetsAt });

test.each([
  [1100, row("account-limit", { status: "rejected", resetsAt: 1100, at: 900 })],
  [1300, row("account-observation", { limits: [{ primary: window(1100), secondary: window(1300) }] })],
  [1100, row("account-observation", { limits: [{ primary: window(1300) }, { primary: window(1100) }] })],
  [undefined, row("account-observation", { limits: [{ primary: window(1300) }, { primary: window(1100, 50) }] })],
  [undefined, row("account-observation", { limits: [{ primary: window(null) }] })],
  [undefined, row("account-observation", {})],
])("an exhausted account can be used again at %s if its last report is %j", (time, report) => {
  expect(limitResetsAt(account, [report], 1000)).toBe(time);
});

test.each([
  [1100, 800],
  [1300, 950],
])(
  "an account can be used again at %s if the last check was at %s and the last run at 900: the newer report counts",
  (time, limitsObservedAt) => {
    const report = row("account-limit", { limits: [{ primary: window(1100) }], at: 900 });
    const observed = row("account-observation", { limits: [{ primary: window(1300) }], limitsObservedAt });
    expect(limitResetsAt(account, [report, observed], 1000)).toBe(time);
  },
);
