import { X } from "lucide-react";
import { useState } from "react";
import { setUnsaved } from "../../bridge/drafts";
import { Avatar } from "../../components/Avatar";
import { Button, IconButton } from "../../components/Button";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { type Kind, draftOf, kindOf } from "./draft";
import { JobProgress } from "./JobProgress";
import { useMediaAgent } from "./useMediaAgent";
import { type Job, type Library, isWorking, latestJobFor, problemOf, smallPictureUrl, stopJob } from "./media";
import { openEditor, writeStored, readStored } from "./navigation";
import css from "./library.module.css";

/**
 * Returns the jobs to show and a function that dismisses one. Shows running jobs, and those that failed or left out a
 * photo until the user dismisses or repeats them.
 */
export function useShownJobs(jobs: readonly Job[]): [shown: Job[], dismiss: (id: string) => void] {
  const [dismissed, setDismissed] = useState(() => readStored("put-away").split(" "));
  const dismiss = (id: string) => {
    // Only the latest jobs are listed, so no more ids are needed.
    const all = [id, ...dismissed].slice(0, 40);
    writeStored("put-away", all.join(" "));
    setDismissed(all);
  };
  const shown = jobs.filter(
    (job) => isWorking(job) || (problemOf(job) && !dismissed.includes(job.id) && latestJobFor(jobs, job) === job),
  );
  return [shown, dismiss];
}

const names: Record<Kind, () => string> = {
  video: () => t("New video", "Nové video"),
  photos: () => t("New pictures", "Nové obrázky"),
  collage: () => t("Collage", "Koláž"),
  cover: () => t("Cover", "Obálka"),
};

interface Props {
  job: Job;
  library: Library;
  onDismiss: () => void;
}

/** Placeholder for the result of a job. Tells the reason if there is none. */
export function JobTile({ job, library, onDismiss }: Props) {
  const { sources = [], formats = [], options = {} } = job;
  const mediaAgent = useMediaAgent(job);
  const isActive = isWorking(job);
  const pieces = sources.flatMap((id) => library.copies?.find((copy) => copy.id === id) ?? []);
  const kind = kindOf(job, pieces);
  const open = () => {
    const ids = pieces.map(({ id }) => id);
    if (ids.length === 0) return;
    setUnsaved(`library/${kind}/${ids.join("/")}`, draftOf(kind, job));
    openEditor(kind, ids);
  };
  const retry = async () => {
    await library.make({ sources, formats, options });
    onDismiss();
  };
  return (
    <li className={css.tile} data-job>
      {pieces[0] && <img src={smallPictureUrl(pieces[0].id)} alt="" draggable={false} />}
      <div className={css.job}>
        <button type="button" onClick={open}>
          {mediaAgent && <Avatar face={mediaAgent.avatar} size={20} working={isActive} />}
          {names[kind]()}
        </button>
        {isActive ? (
          <>
            <JobProgress job={job} />
            <Button size="small" disabled={job.cancelRequested} onPress={() => stopJob(job.id)}>
              {t("Stop", "Zastavit")}
            </Button>
          </>
        ) : (
          <>
            <p title={explain(job.error)}>{explain(job.error)}</p>
            <span>
              <IconButton size="small" icon={X} label={t("Dismiss", "Odklidit")} onPress={onDismiss} />
            </span>
            {job.status === "failed" && (
              <Button size="small" onPress={retry}>
                {t("Make it again", "Vyrobit znovu")}
              </Button>
            )}
          </>
        )}
      </div>
    </li>
  );
}
