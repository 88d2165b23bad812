import { expect, test } from "vitest";
import type { Account, Organization } from "../../bridge/records";
import { choiceOf } from "./sendMessage";

test.each([
  [
    { accountId: "kept", model: "large" },
    { accountId: "kept", model: "large" },
  ],
  [{ accountId: "gone", model: "large" }, {}],
  [{ accountId: "signed out", model: "large" }, {}],
])("the stored choice %j applies as %j", (chatChoice, chosen) => {
  const accounts = [
    { id: "kept", status: "connected" },
    { id: "signed out", status: "disconnected" },
  ] as Account[];
  expect(choiceOf({ chatChoice } as Organization, accounts)).toEqual(chosen);
});
