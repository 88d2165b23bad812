import { ArrowRightLeft } from "lucide-react";
import { removeMarkers } from "../../bridge/live";
import type { Attempt } from "../../bridge/records";
import { Markdown } from "../../components/Markdown";
import { describeAccountSwitch } from "../../components/accountSwitch";
import css from "./chat.module.css";

/** The output of accounts that could not continue, and the account that took over. */
export function Attempts({ attempts }: { attempts: readonly Attempt[] }) {
  return attempts.map(({ said, next }, index) => (
    <div key={index} className={css.attempt}>
      {said && <Markdown text={removeMarkers(said)} />}
      <p role="status">
        <ArrowRightLeft aria-hidden />
        {describeAccountSwitch(next)}
      </p>
    </div>
  ));
}
