import { useAccountRefresh, useGauges } from "../../bridge/limits";
import { methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Status } from "../../components/Status";
import { formatFutureTime, formatNumber, truncate, t, useMinuteTick } from "../../texts";
import css from "./chat.module.css";

const minPercent = 90;

function Hint({ account }: { account: Account }) {
  useMinuteTick();
  // Some accounts report their limits while they work. The others have to be asked.
  useAccountRefresh(account, !methodOf(account).forewarns);
  const [fullest] = useGauges(account).sort((a, b) => b.percent - a.percent);
  if (!fullest?.resetsAt || fullest.percent < minPercent) return null;
  return (
    <Status className={css.hint}>
      {t(
        "{0}: {2} has used {1} of its limit. Resets: {3}",
        "{0}: {2} vyčerpal {1} limitu. Obnoví se: {3}",
        fullest.label,
        formatNumber(fullest.percent / 100, { style: "percent" }),
        truncate(account.alias),
        formatFutureTime(new Date(fullest.resetsAt * 1000)),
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
