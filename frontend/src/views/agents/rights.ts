import { methodOf } from "../../bridge/methods";
import type { Account, Agent } from "../../bridge/records";
import { t } from "../../texts";

type Permission = NonNullable<Agent["permission"]>;

/** Codex reviews by itself what its agents want to do, and asks nobody. */
function reviewsItself({ accountId }: Agent, accounts: Account[]) {
  const possible = accounts.filter((account) => (accountId ? account.id === accountId : methodOf(account).agent));
  return possible.length > 0 && possible.every((account) => methodOf(account).decides === "program");
}

/** What an agent may do, from the least to the most. */
export const rights = (agent: Agent, accounts: Account[]): { value: Permission; label: string; hint: string }[] => [
  {
    value: "read-only",
    label: t("Only answers", "Jen odpovídá"),
    hint: t("Reads what you give it and changes nothing.", "Čte, co mu dáte, a nic nemění."),
  },
  reviewsItself(agent, accounts)
    ? {
        value: "ask",
        label: t("Works under Codex's review", "Pracuje pod kontrolou Codexu"),
        hint: t(
          "Works in its folder and can read your other files. Anything beyond that is decided by Codex itself, not by you.",
          "Pracuje ve své složce a smí číst i vaše ostatní soubory. O všem dalším rozhoduje sám Codex, ne vy.",
        ),
      }
    : {
        value: "ask",
        label: t("Asks before acting", "Ptá se, než něco udělá"),
        hint: t("You approve every change and every command.", "Každou změnu a každý příkaz povolujete vy."),
      },
  {
    value: "work",
    label: t("Works in its folder", "Pracuje ve své složce"),
    hint: t(
      "Changes files there, and only runs the programs you choose.",
      "Mění v ní soubory a spouští jen programy, které uvedete.",
    ),
  },
  {
    value: "full",
    label: t("Works freely", "Pracuje volně"),
    hint: t(
      "Runs anything without asking. For agents you trust.",
      "Spouští cokoli bez ptaní. Pro agenty, kterým věříte.",
    ),
  },
];

export const rightOf = (agent: Agent, accounts: Account[]) =>
  rights(agent, accounts).find(({ value }) => value === (agent.permission ?? "read-only"))!;

/** What a new agent may do: without an agent program, it can only answer. Whoever asks about each step begins at once. */
export function firstRights(accounts: readonly Account[], wanted: Agent["permission"] = "ask") {
  const permission = accounts.some((account) => methodOf(account).agent) ? wanted : "read-only";
  return { permission, autoApprove: permission === "ask" };
}
