import type { Agent } from "../../bridge/records";
import { t } from "../../texts";

type Permission = NonNullable<Agent["permission"]>;

/** What an agent may do, from the least to the most. */
export const rights = (): { value: Permission; label: string; hint: string }[] => [
  {
    value: "read-only",
    label: t("Only answers", "Jen odpovídá"),
    hint: t("Reads what you give it and changes nothing.", "Čte, co mu dáte, a nic nemění."),
  },
  {
    value: "ask",
    label: t("Asks before it acts", "Ptá se, než něco udělá"),
    hint: t("You allow every change and every command.", "Každou změnu a každý příkaz povolujete vy."),
  },
  {
    value: "work",
    label: t("Works in its folder", "Pracuje ve své složce"),
    hint: t("Changes files there, and runs no programs.", "Mění v ní soubory a nespouští žádné programy."),
  },
  {
    value: "full",
    label: t("Works freely", "Pracuje volně"),
    hint: t(
      "Runs anything without asking. For agents that you trust.",
      "Spouští cokoli bez ptaní. Pro agenty, kterým věříte.",
    ),
  },
];

export const rightOf = (agent: Agent) => rights().find(({ value }) => value === (agent.permission ?? "read-only"))!;
