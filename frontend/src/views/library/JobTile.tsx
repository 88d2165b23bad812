import { X } from "lucide-react";
import { useState } from "react";
import { keepUnsaved } from "../../bridge/drafts";
import { Avatar } from "../../parts/Avatar";
import { Button, IconButton } from "../../parts/Button";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { type Kind, draftOf, kindOf } from "./draft";
import { Making } from "./Making";
import { useMaker } from "./makers";
import { type Job, type Library, isWorking, jobFor, problemOf, smallPicture, stopJob } from "./media";
import { openEditor, remember, remembered } from "./places";
import css from "./library.module.css";

/**
 * Returns the jobs to show and a function that dismisses one. Shows running jobs, and those that failed or left out a
 * photo until the user dismisses or repeats them.
 */
export function useShownJobs(jobs: readonly Job[]): [shown: Job[], putAway: (id: string) => void] {
  const [gone, setGone] = useState(() => remembered("put-away").split(" "));
  const putAway = (id: string) => {
    // Only the latest jobs are listed, so no more ids are needed.
    const all = [id, ...gone].slice(0, 40);
    remember("put-away", all.join(" "));
    setGone(all);
  };
  const shown = jobs.filter(
    (job) => isWorking(job) || (problemOf(job) && !gone.includes(job.id) && jobFor(jobs, job) === job),
  );
  return [shown, putAway];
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
  onPutAway: () => void;
}

/** Placeholder for the result of a job. Tells the reason if there is none. */
export function JobTile({ job, library, onPutAway }: Props) {
  const { sources = [], formats = [], options = {} } = job;
  const maker = useMaker(job);
  const works = isWorking(job);
  const pieces = sources.flatMap((id) => library.copies?.find((copy) => copy.id === id) ?? []);
  const kind = kindOf(job, pieces);
  const open = () => {
    const ids = pieces.map(({ id }) => id);
    if (ids.length === 0) return;
    keepUnsaved(`library/${kind}/${ids.join("/")}`, draftOf(kind, job));
    openEditor(kind, ids);
  };
  const again = async () => {
    await library.make({ sources, formats, options });
    onPutAway();
  };
  return (
    <li className={css.tile} data-job>
      {pieces[0] && <img src={smallPicture(pieces[0].id)} alt="" draggable={false} />}
      <div className={css.job}>
        <button type="button" onClick={open}>
          {maker && <Avatar face={maker.avatar} size={20} working={works} />}
          {names[kind]()}
        </button>
        {works ? (
          <>
            <Making job={job} />
            <Button size="small" disabled={job.cancelRequested} onPress={() => stopJob(job.id)}>
              {t("Stop", "Zastavit")}
            </Button>
          </>
        ) : (
          <>
            <p title={explain(job.error)}>{explain(job.error)}</p>
            <span>
              <IconButton size="small" icon={X} label={t("Dismiss", "Odklidit")} onPress={onPutAway} />
            </span>
            {job.status === "failed" && (
              <Button size="small" onPress={again}>
                {t("Make it again", "Vyrobit znovu")}
              </Button>
            )}
          </>
        )}
      </div>
    </li>
  );
}
