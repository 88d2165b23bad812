import { methodOf } from "../../bridge/methods";
import type { Account, Agent } from "../../bridge/records";
import { Initial } from "../../components/Initial";
import { ListEditor } from "../../components/ListEditor";
import { t } from "../../texts";

interface Props {
  agent: Agent;
  accounts: readonly Account[];
  onChange: (ids: string[]) => unknown;
}

/** Accounts that continue an agent's work if its own account can't, in order. */
export function FallbackAccounts({ agent, accounts, onChange }: Props) {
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
  const known = (id: string) => {
    const account = accounts.find((one) => one.id === id);
    const name = account?.alias ?? t("A removed account", "Odebraný účet");
    return { value: id, label: name, picture: <Initial name={name} />, detail: account && detail(account) };
  };
  return (
    <ListEditor
      ordered
      title={t("If its account can't continue", "Když jeho účet nemůže dál")}
      detail={t(
        "When a limit is reached or a sign-in has expired, the next of these accounts finishes the work. The chat is then sent to its service too.",
        "Když dojde limit nebo vyprší přihlášení, práci dokončí další z těchto účtů. Chat se pak pošle i jeho službě.",
      )}
      maxCount={4}
      chosen={chosen.map(known)}
      others={others.map(({ id }) => known(id))}
      onChange={onChange}
    />
  );
}
