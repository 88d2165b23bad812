import { expect, test } from "vitest";
import type { Account, Organization } from "../../bridge/records";
import { choiceOf, routeOf } from "./sending";

test.each([
  ["kept", { accountId: "kept", model: "large" }],
  ["gone", { accountId: "auto", model: "" }],
])("a chat for which the account “%s” was chosen goes on with %j", (accountId, route) => {
  const accounts = [{ id: "kept", status: "connected" }] as Account[];
  const organization = { chatChoice: { accountId, model: "large" } } as Organization;
  expect(routeOf(choiceOf(organization, accounts), undefined, undefined, accounts)).toEqual(route);
});
