import { methodOf } from "../../bridge/methods";
import type { Account, Setting } from "../../bridge/records";
import { changeSetting, useWorkspace } from "../../bridge/workspace";
import { useAdvanced } from "../../frame/modes";
import { RadioGroup } from "../../components/Choice";
import { Card, CardRow, Section } from "../../components/Page";
import { truncate, t } from "../../texts";
import { ModelChoice } from "./ModelChoice";
import type { ModelRoute } from "./models";

type Mode = "balanced" | "economy" | "quality";

/** The setting "routing". `roles` maps a role to "account:model"; chats use the role "planning". */
interface RoutingRow extends Setting {
  mode?: Mode;
  roles?: Record<string, string>;
}

const readRoute = (text = ""): ModelRoute => {
  const colon = text.indexOf(":");
  return colon < 0 ? {} : { accountId: text.slice(0, colon), model: text.slice(colon + 1) };
};

const modes = (): { value: Mode; label: string; hint: string }[] => [
  {
    value: "balanced",
    label: t("Whichever can do it", "Kdo to umí"),
    hint: t("Your first choice, then the accounts in their order.", "Vaše první volba, pak účty podle pořadí."),
  },
  {
    value: "economy",
    label: t("Saves money", "Šetří"),
    hint: t(
      "Tries models on this computer before the others.",
      "Modely v tomto počítači mají přednost před ostatními.",
    ),
  },
  {
    value: "quality",
    label: t("Only your choice", "Jen vaše volba"),
    hint: t("Never uses an account that you haven't chosen here.", "Nikdy nepoužije účet, který jste tu nevybrali."),
  },
];

/** Settings for the account that is used if neither the user nor the agent names one. */
export function Routing({ accounts }: { accounts: readonly Account[] }) {
  const row = useWorkspace(({ settings }) => settings.find(({ id }) => id === "routing")) as RoutingRow | undefined;
  const forAsking = useWorkspace(({ accountsForAsking }) => accountsForAsking);
  const advanced = useAdvanced();
  if (!advanced && !row) return null;
  const { mode = "balanced", roles = {} } = row ?? {};
  const save = (change: (roles: RoutingRow["roles"]) => Partial<RoutingRow>) =>
    changeSetting("routing", (stored: RoutingRow) => ({ mode, roles, ...stored, ...change(stored.roles) }));
  const canAsk = accounts.some((account) => forAsking?.includes(account.id) && methodOf(account).decides === "person");
  const limitOf = ({ accountId }: ModelRoute) => {
    const account = accounts.find(({ id }) => id === accountId);
    if (!canAsk || !account || methodOf(account).decides !== "program") return undefined;
    return t(
      "Not for agents that ask before acting: {0} can't ask you.",
      "Neplatí pro agenty, kteří se ptají, než něco udělají: {0} se vás zeptat neumí.",
      truncate(account.alias),
    );
  };
  const choice = (role: string, title: string) => (
    <CardRow title={title} detail={limitOf(readRoute(roles[role]))}>
      <ModelChoice
        bare
        label={title}
        accounts={accounts}
        chosen={readRoute(roles[role])}
        automatic={{ label: t("None", "Žádný") }}
        onChange={({ accountId, model }) =>
          save((roles) => ({ roles: { ...roles, [role]: accountId ? `${accountId}:${model}` : "" } }))
        }
      />
    </CardRow>
  );
  return (
    <Section
      title={t("Automatic", "Automaticky")}
      lead={t(
        "Which account is used when neither you nor the agent has chosen one.",
        "Kdo pracuje, když účet neurčíte vy ani agent.",
      )}
    >
      <RadioGroup
        shape="cards"
        label={t("Automatic", "Automaticky")}
        value={modes().some(({ value }) => value === mode) ? mode : "balanced"}
        options={modes()}
        onChange={(mode) => save(() => ({ mode }))}
      />
      <Card>
        {choice("planning", t("First choice", "První volba"))}
        {choice("fallback", t("If that one can't do it", "Když to ten první neumí"))}
      </Card>
    </Section>
  );
}
