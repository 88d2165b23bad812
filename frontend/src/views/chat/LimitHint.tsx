import { useFreshFigures, useGauges } from "../../bridge/limits";
import { methodOf } from "../../bridge/methods";
import type { Account, Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Status } from "../../parts/Status";
import { formatComing, t, useMinute } from "../../texts";
import css from "./chat.module.css";
import type { ChatChoice } from "./sending";

const worthAWord = 90;

function Hint({ account }: { account: Account }) {
  useMinute();
  // Some tell it while they work; the others have to be asked.
  useFreshFigures(account, !methodOf(account).forewarns);
  const [fullest] = useGauges(account).sort((a, b) => b.percent - a.percent);
  if (!fullest?.resetsAt || fullest.percent < worthAWord) return null;
  return (
    <Status className={css.hint}>
      {t(
        "{0}: {2} has used {1} % of its limit. Resets: {3}",
        "{0}: {2} vyčerpal {1} % limitu. Obnoví se: {3}",
        fullest.label,
        Math.round(fullest.percent),
        account.alias,
        formatComing(new Date(fullest.resetsAt * 1000)),
      )}
    </Status>
  );
}

/** A limit that is nearly used up is worth a word before the person writes a long request. */
export function LimitHint({ choice, agent }: { choice: ChatChoice; agent: Agent | undefined }) {
  const account = useWorkspace(({ accounts }) => {
    const chosen = choice.accountId || agent?.accountId;
    const usable = accounts.filter(({ status }) => status === "connected");
    return chosen ? accounts.find(({ id }) => id === chosen) : usable.length === 1 ? usable[0] : undefined;
  });
  return account ? <Hint key={account.id} account={account} /> : null;
}
