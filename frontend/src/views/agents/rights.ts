import { methodOf } from "../../bridge/methods";
import type { Account, Agent } from "../../bridge/records";
import type { Workspace } from "../../bridge/workspace";
import { allRights } from "../../components/rights";
import { formatList, truncate, t } from "../../texts";

type RightsData = Pick<Workspace, "accounts" | "accountsForAsking">;

/** Selector for `useWorkspace()`: the data on which an agent's rights depend, besides the agent itself. */
export const selectRightsData = ({ accounts, accountsForAsking }: RightsData): RightsData => ({
  accounts,
  accountsForAsking,
});

/** Returns the accounts that can do the work of an agent that asks for permission. */
function accountsForWork(
  { accountId, fallbackAccounts = [] }: Agent,
  { accounts, accountsForAsking = [] }: RightsData,
) {
  const first = accounts.some(({ id }) => id === accountId) ? [accountId] : accountsForAsking;
  return accounts
    .filter(({ id }) => first.includes(id) || fallbackAccounts.includes(id))
    .map((account) => ({ alias: account.alias, decides: methodOf(account).decides }));
}

/** Returns the agent's accounts if all of them can only answer and have no tools, otherwise an empty list. */
export function answerOnlyAccounts({ accountId, fallbackAccounts = [] }: Agent, { accounts }: RightsData) {
  const isChosen = accounts.some(({ id }) => id === accountId);
  const its = accounts.filter(({ id }) => !isChosen || id === accountId || fallbackAccounts.includes(id));
  return its.some((account) => methodOf(account).agent) ? [] : its;
}

/** Whether the agent can reach beyond its folder, and so the user's personal setup. */
export const canLeaveFolder = (permission: Agent["permission"]) => permission === "ask" || permission === "full";

/**
 * Returns the rights that an agent can have, from least to most. If its accounts only answer, these are "read-only" and
 * its current right.
 */
export function rights(agent: Agent, data: RightsData) {
  const all = allRights(accountsForWork(agent, data));
  const without = answerOnlyAccounts(agent, data);
  if (without.length === 0) return all;
  const names = formatList(without.map(({ alias }) => truncate(alias)));
  const answers = t(
    "With {0}, it can't open files, calendars, websites or earlier chats. With an agent program such as Claude Code, it can.",
    "Přes {0} neotevře soubory, kalendáře, weby ani dřívější chaty. S programem agenta, třeba Claude Code, ano.",
    names,
  );
  return all
    .filter(({ value }) => value === "read-only" || value === agent.permission)
    .map((right) => ({
      ...right,
      hint: right.value === "read-only" ? answers : t("Not possible with {0}.", "Přes {0} to nejde.", names),
    }));
}

export const currentRight = (agent: Agent, data: RightsData) =>
  rights(agent, data).find(({ value }) => value === (agent.permission ?? "read-only"))!;

/**
 * Returns the rights of a new agent. Without an agent program, it can only answer. A message from the user counts as
 * their approval.
 */
export const defaultRights = (accounts: readonly Account[], wanted: Agent["permission"] = "ask") => ({
  permission: accounts.some((account) => methodOf(account).agent) ? wanted : "read-only",
  autoApprove: true,
});
