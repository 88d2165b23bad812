import { Progress } from "../../components/Progress";
import { Status } from "../../components/Status";
import { formatNumber, t } from "../../texts";
import { countResults } from "./draft";
import type { Job } from "./media";

/** Progress of a job, with the number of finished results. */
export function JobProgress({ job }: { job: Job }) {
  const count = countResults(job);
  const done = Math.floor((job.progress * count) / 100);
  const label =
    done > 0 && count > 1
      ? t("{0} of {1} ready", "Hotovo {0} z {1}", formatNumber(done), formatNumber(count))
      : t("Being made…", "Vyrábí se…");
  return (
    <>
      <Status>{job.cancelRequested ? t("Stopping…", "Zastavuje se…") : label}</Status>
      <Progress label={label} value={job.progress > 1 ? job.progress / 100 : undefined} />
    </>
  );
}
