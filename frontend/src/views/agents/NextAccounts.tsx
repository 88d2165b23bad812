import { ArrowUp, Plus, X } from "lucide-react";
import { methodOf } from "../../bridge/methods";
import type { Account, Agent } from "../../bridge/records";
import { Button, IconButton } from "../../parts/Button";
import { Initial } from "../../parts/Initial";
import { Menu } from "../../parts/Menu";
import { Card, Entry } from "../../parts/Page";
import { t } from "../../texts";

const most = 4;

interface Props {
  agent: Agent;
  accounts: readonly Account[];
  onChange: (ids: string[]) => unknown;
}

/** The accounts that go on with an agent's work when its own can't, in order. */
export function NextAccounts({ agent, accounts, onChange }: Props) {
  const chosen = agent.fallbackAccounts ?? [];
  const onlyAnswers = (agent.permission ?? "read-only") === "read-only";
  const canTakeOver = (account: Account) => methodOf(account).agent || onlyAnswers;
  const others = accounts.filter(
    (account) =>
      account.id !== agent.accountId &&
      !chosen.includes(account.id) &&
      account.execution !== "project-read" &&
      canTakeOver(account),
  );
  if (chosen.length === 0 && others.length === 0) return null;

  const detail = (account: Account) => {
    if (!canTakeOver(account))
      return t("Can't work with files, so it's skipped.", "Neumí pracovat se soubory, takže se přeskočí.");
    if (account.status !== "connected")
      return t("Not connected, so it's skipped.", "Není připojený, takže se přeskočí.");
    if (agent.permission === "ask" && methodOf(account).decides !== "person")
      return t(
        "Can't ask for permission, so the agent only works in its folder.",
        "Neumí se vás ptát. Agent s ním pracuje jen ve své složce.",
      );
    return undefined;
  };
  return (
    <Card>
      <Entry
        title={t("If its account can't continue", "Když jeho účet nemůže dál")}
        detail={t(
          "When a limit is reached or a sign-in has expired, the next of these accounts finishes the work. The chat is then sent to its service too.",
          "Když dojde limit nebo vyprší přihlášení, práci dokončí další z těchto účtů. Chat se pak pošle i jeho službě.",
        )}
      >
        {others.length > 0 && chosen.length < most && (
          <Menu
            placement="bottom-end"
            items={others.map(({ id, alias }) => ({ label: alias, onChoose: () => onChange([...chosen, id]) }))}
          >
            <Button size="small" icon={Plus}>
              {t("Add", "Přidat")}
            </Button>
          </Menu>
        )}
      </Entry>
      {chosen.map((id, index) => {
        const account = accounts.find((one) => one.id === id);
        const name = account?.alias ?? t("A removed account", "Odebraný účet");
        const rest = chosen.filter((one) => one !== id);
        return (
          <Entry key={id} leading={<Initial name={name} />} title={name} detail={account && detail(account)}>
            {index > 0 && (
              <IconButton
                size="small"
                icon={ArrowUp}
                label={t("Move {0} up", "Posunout nahoru: {0}", name)}
                onPress={() => onChange(rest.toSpliced(index - 1, 0, id))}
              />
            )}
            <IconButton
              size="small"
              icon={X}
              label={t("Remove {0}", "Odebrat {0}", name)}
              onPress={() => onChange(rest)}
            />
          </Entry>
        );
      })}
    </Card>
  );
}
