import type { ViewProps } from "../../frame/page";
import { SplitPanes } from "../../components/SplitPanes";
import { t } from "../../texts";
import { isTeamRun } from "../team/team";
import { FinishedRuns } from "./FinishedRuns";
import { CurrentWork } from "./CurrentWork";
import { Run } from "./Run";
import { Team } from "./Team";

/** `#/work` shows the current work, `#/work/ID` a run, and `#/work/all` only the list in a narrow window. */
export default function Work({ rest: [place] }: ViewProps) {
  const id = place === "all" ? undefined : place;
  return (
    <SplitPanes
      id="work"
      label={t("Width of the list", "Šířka seznamu")}
      narrow={place === "all" ? "side" : "main"}
      side={<FinishedRuns chosen={id} />}
    >
      {!id ? <CurrentWork /> : isTeamRun(id) ? <Team key={id} id={id} /> : <Run key={id} id={id} />}
    </SplitPanes>
  );
}
