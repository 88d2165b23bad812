import type { Account, Agent } from "../bridge/records";
import { truncate, t } from "../texts";

/** An account that the agent may use. `decides` is defined by its kind in methods.json. */
export type PossibleAccount = Pick<Account, "alias"> & { decides?: string };

export type Permission = NonNullable<Agent["permission"]>;

/** Returns a hint about accounts with which the agent doesn't ask before it acts. */
export const noApprovalHint = (accounts: readonly Pick<Account, "alias">[]) =>
  t(
    "You approve changes and commands, but not with {0}: there it changes files in its folder without asking.",
    "Změny a příkazy povolujete vy. Neplatí to pro {0}: tam mění soubory ve své složce bez ptaní.",
    accounts.map(({ alias }) => truncate(alias)).join(", "),
  );

/** Returns the label and hint for agents that ask before acting, which not every account supports. */
function askOption(possible: readonly PossibleAccount[]): { label: string; hint: string } {
  const others = possible.filter(({ decides }) => decides !== "person");
  if (others.length > 0 && possible.every(({ decides }) => decides === "program"))
    return {
      label: t("Works under Codex's review", "Pracuje pod kontrolou Codexu"),
      hint: t(
        "Works in its folder and can read your other files. Anything beyond that is decided by Codex itself, not by you.",
        "Pracuje ve své složce a smí číst i vaše ostatní soubory. O všem dalším rozhoduje sám Codex, ne vy.",
      ),
    };
  const asked =
    others.length === 0
      ? t("You approve every change and every command.", "Každou změnu a každý příkaz povolujete vy.")
      : noApprovalHint(others);
  return {
    label: t("Asks before acting", "Ptá se, než něco udělá"),
    hint: `${asked} ${t("It looks around in its folder and opens pages without asking.", "Ve své složce se rozhlíží a stránky otevírá bez ptaní.")}`,
  };
}

/** Permission levels of an agent, in ascending order. */
export const allRights = (
  possible: readonly PossibleAccount[],
): { value: Permission; label: string; hint: string }[] => [
  {
    value: "read-only",
    label: t("Only answers", "Jen odpovídá"),
    hint: t("Changes no files. It can add and tick off tasks.", "Nemění soubory. Může přidávat a odškrtávat úkoly."),
  },
  { value: "ask", ...askOption(possible) },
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
