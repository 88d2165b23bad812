import type { Task } from "../../bridge/records";
import { isOver } from "../../bridge/runs";
import { t } from "../../texts/index";
import { AskedAgents } from "./AskedAgents";
import { SavedRecords } from "./SavedRecords";
import { Proposals } from "./Proposals";
import css from "./runResults.module.css";

interface Props {
  task: Task;
  /** Name of the agent. */
  name: string;
  /** The user has written nothing since. */
  unanswered: boolean;
}

/** Further results of a run, below its answer: questions to other agents, notes, and what waits for approval. */
export function RunResults({ task, name, unanswered }: Props) {
  return (
    <>
      {task.askedAgents && <AskedAgents asked={task.askedAgents} />}
      {isOver(task) && <SavedRecords task={task} />}
      {task.needsUser && unanswered && (
        <p className={css.needsUser}>{t("{0} needs you: {1}", "{0} vás potřebuje: {1}", name, task.needsUser)}</p>
      )}
      {isOver(task) && <Proposals task={task} />}
    </>
  );
}
