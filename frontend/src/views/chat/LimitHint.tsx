import { useFreshFigures, useGauges } from "../../bridge/limits";
import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Status } from "../../parts/Status";
import { formatComing, formatNumber, inShort, t, useMinute } from "../../texts";
import css from "./chat.module.css";

const worthAWord = 90;

function Hint({ account }: { account: Account }) {
  useMinute();
  // Some accounts report their limits while they work. The others have to be asked.
  useFreshFigures(account, !methodOf(account).forewarns);
  const [fullest] = useGauges(account).sort((a, b) => b.percent - a.percent);
  if (!fullest?.resetsAt || fullest.percent < worthAWord) return null;
  return (
    <Status className={css.hint}>
      {t(
        "{0}: {2} has used {1} of its limit. Resets: {3}",
        "{0}: {2} vyčerpal {1} limitu. Obnoví se: {3}",
        fullest.label,
        formatNumber(fullest.percent / 100, { style: "percent" }),
        inShort(account.alias),
        formatComing(new Date(fullest.resetsAt * 1000)),
      )}
    </Status>
  );
}

/**
 * Warns of a nearly reached limit before the user writes a long request. As long as Tavrel chooses the account, warns
 * for each that is connected.
 */
export function LimitHint({ chosen }: { chosen: string | undefined }) {
  const accounts = useWorkspace(({ accounts }) => {
    const usable = accounts.filter(({ status }) => status === "connected");
    const one = usable.find(({ id }) => id === chosen);
    return one ? [one] : usable;
  });
  return accounts.map((account) => <Hint key={account.id} account={account} />);
}
