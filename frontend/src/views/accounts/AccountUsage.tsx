import { limitResetsAt, useAccountRefresh, useGauges, useObservation } from "../../bridge/limits";
import type { Account } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Gauge } from "../../components/Charts";
import { formatAgo, formatFutureTime, t, useMinuteTick } from "../../texts";
import { explain } from "../../texts/problems";
import css from "./accounts.module.css";

const week = 7 * 86_400;

/** The limits of an account with their reset times, its balance, and the day on which its sign-in expires. */
export function AccountUsage({ account }: { account: Account }) {
  useMinuteTick();
  useAccountRefresh(account);
  const observed = useObservation(account);
  const gauges = useGauges(account);
  const renews = useWorkspace(({ settings }) => limitResetsAt(account, settings));
  if (account.status !== "connected" || !observed) return null;
  const { balance, loginExpiresAt: end, limitsObservedAt: at } = observed;
  // A refused run can reveal a limit that no check has reported.
  const isRefused = renews && gauges.every(({ percent }) => percent < 100);
  const notes = [
    isRefused &&
      t("Limit reached. Resets: {0}", "Limit je vyčerpaný. Obnoví se: {0}", formatFutureTime(new Date(renews * 1000))),
    balance && t("Balance: {0}", "Zůstatek: {0}", balance),
    end && t("Signed in until {0}", "Přihlášení platí do: {0}", formatFutureTime(new Date(end * 1000))),
    gauges.length > 0 && at && t("As of {0}", "Stav: {0}", formatAgo(at)),
  ].filter(Boolean);
  const aboutProgram = observed.program && explain(observed.error);
  if (gauges.length === 0 && notes.length === 0 && !aboutProgram) return null;
  return (
    <div className={css.figures}>
      {gauges.map(({ label, percent, resetsAt }, index) => (
        <Gauge
          key={index}
          label={label || t("Spent", "Utraceno")}
          percent={percent}
          detail={resetsAt && t("Resets: {0}", "Obnoví se: {0}", formatFutureTime(new Date(resetsAt * 1000)))}
        />
      ))}
      {notes.length > 0 && (
        <p data-warn={(end && end - Date.now() / 1000 < week / 2) || undefined}>{notes.join(" · ")}</p>
      )}
      {aboutProgram && <p>{aboutProgram}</p>}
    </div>
  );
}
