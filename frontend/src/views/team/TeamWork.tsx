import { ArrowUpRight, ChevronRight, RotateCcw, Square } from "lucide-react";
import { useEffect, useMemo, useState } from "react";
import { attachFiles, useDraft } from "../../bridge/drafts";
import { useAnswerText, useSteps } from "../../bridge/live";
import type { Agent, Task } from "../../bridge/records";
import { userPromptOf, startTimeOf, isOver } from "../../bridge/runs";
import { useToolRequests } from "../../bridge/waiting";
import { useWholeRun } from "../../bridge/wholeRuns";
import { loadRun, useWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { CurrentActivity } from "../../components/Activity";
import { ToolRequests } from "../../components/Approval";
import { Avatar } from "../../components/Avatar";
import { Button } from "../../components/Button";
import { Markdown } from "../../components/Markdown";
import { Problem } from "../../components/Page";
import { QueueReason } from "../work/QueueReason";
import { failureMessage } from "../../components/failureMessage";
import { formatDuration, t } from "../../texts";
import { Elapsed } from "../work/Elapsed";
import { type TeamRun, type TeamTask, stopTeam, useTeamRun } from "./team";
import css from "./team.module.css";
import { selectMembersForRetry } from "./useTeam";
import { type Turn, assignmentsOf, comingWorkers, notesOf, turnsOf, withoutNotes } from "./turns";

/** Returns the runs of the members. Older ones are loaded on demand. */
function useMembersRuns(run: TeamRun): TeamTask[] {
  const tasks = useWorkspace(({ tasks }) => run.taskIds.map((id) => tasks[id]).filter((task) => task !== undefined));
  const missing = run.taskIds.filter((id) => !tasks.some((task) => task.id === id)).join();
  useEffect(() => {
    for (const id of missing.split(",")) if (id) loadRun(id).catch(() => undefined); // the run was deleted
  }, [missing]);
  return tasks;
}

const turnLabel = ({ kind }: Turn) =>
  ({
    plan: () => t("Plan", "Plán"),
    part: () => t("Its own part", "Vlastní část"),
    again: () => t("Its own part, sent back once", "Vlastní část, jednou vrácená"),
    check: () => t("Check", "Kontrola"),
    last: () => t("Final check", "Závěrečná kontrola"),
    alone: () => t("All of the work", "Celá práce"),
  })[kind]();

function MemberActivity({ task, name }: { task: TeamTask; name: string }) {
  const { activity } = useSteps(useWholeRun(task));
  const asks = useToolRequests(task.id).length > 0;
  if (task.status !== "running")
    return (
      <p>
        <QueueReason task={task} name={name} />
      </p>
    );
  return asks ? <ToolRequests task={task} name={name} /> : <CurrentActivity entries={activity} name={name} />;
}

/** Reviews by the member's advisor, shown here because the user doesn't follow the member's own chat. */
function Reviews({ task }: { task: TeamTask }) {
  const reviews = useWorkspace(({ tasks }) => Object.values(tasks).filter(({ reviewOf }) => reviewOf === task.id));
  const agents = useWorkspace(({ agents }) => agents);
  const missing = reviews.length === 0 ? task.reviewId : undefined;
  useEffect(() => {
    if (missing) loadRun(missing).catch(() => undefined); // the run was deleted
  }, [missing]);
  return reviews.map((review) => (
    <Review key={review.id} review={review} name={agents.find(({ id }) => id === review.agentId)?.name} />
  ));
}

function Review({ review, name }: { review: Task; name: string | undefined }) {
  const text = useAnswerText(useWholeRun(review));
  return (
    <details className={css.review}>
      <summary>
        {isOver(review)
          ? t("What the advisor says: {0}", "Co říká poradce: {0}", name ?? "")
          : t("The advisor looks at it: {0}", "Poradce to prohlíží: {0}", name ?? "")}
      </summary>
      {review.error && <Problem problem={review.error} />}
      {text && <Markdown text={text} />}
    </details>
  );
}

function Result({ task }: { task: TeamTask }) {
  const text = withoutNotes(useAnswerText(useWholeRun(task)));
  return (
    <div className={css.result}>
      {task.error && <Problem problem={failureMessage(task)} />}
      {text && task.teamStage !== "planning" && <Markdown text={text} />}
      <Reviews task={task} />
      <Button size="small" icon={ArrowUpRight} onPress={() => navigate("work", task.id)}>
        {t("Everything about this step", "Vše o tomto kroku")}
      </Button>
    </div>
  );
}

interface TurnProps {
  turn: Turn;
  agent: Agent | undefined;
  name: string;
  assignment: string | undefined;
}

function TurnLine({ turn, agent, name, assignment }: TurnProps) {
  const [open, setOpen] = useState(false);
  const { task } = turn;
  const over = isOver(task);
  const files = task.changeCount ?? 0;
  const facts = [
    turnLabel(turn),
    over && task.finishedAt && formatDuration(task.finishedAt - startTimeOf(task)), // unknown if it was killed
    files > 0 && t("files: {0}", "soubory: {0}", String(files)),
    over && task.status !== "completed" && t("not finished", "nedokončeno"),
  ];
  return (
    <li data-working={!over || undefined}>
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        <Avatar face={agent?.avatar} size={26} working={task.status === "running"} />
        <strong>{name}</strong>
        <small>{facts.filter(Boolean).join(" · ")}</small>
        <ChevronRight aria-hidden />
      </button>
      {assignment && task.teamStage === "worker" && <p data-whole={open || undefined}>{assignment}</p>}
      {!over && <MemberActivity task={task} name={name} />}
      {open && <Result task={task} />}
    </li>
  );
}

const noTask = { id: "", output: "" } as TeamTask;

/** Puts the same request and agents into the field below, where the user confirms them again. */
function TryAgain({ chat, run, first }: { chat: string; run: TeamRun; first: TeamTask }) {
  const [draft, write] = useDraft(chat);
  const agents = useWorkspace(({ agents }) => agents);
  const whole = useWholeRun(first);
  const again = () => {
    if (!draft) write(userPromptOf(whole));
    const files = whole.attachments?.flatMap(({ path }) => path || []) ?? [];
    if (files.length > 0) attachFiles(chat, files);
    selectMembersForRetry(
      chat,
      run.workers.map(({ id }) => id).filter((id) => agents.some((agent) => agent.id === id)),
    );
    navigate("chat", chat);
  };
  return (
    <Button size="small" icon={RotateCcw} onPress={again}>
      {t("Try again", "Zkusit znovu")}
    </Button>
  );
}

const endLabels = {
  completed: () => t("The team has finished", "Tým má hotovo"),
  cancelled: () => t("You stopped the team", "Tým jste zastavili"),
  blocked: () => t("The team couldn't continue", "Tým nemohl pokračovat"),
  interrupted: () => t("The team was interrupted", "Práce týmu byla přerušena"),
};

function TeamRunDetails({ run, whole }: { run: TeamRun; whole: boolean }) {
  const agents = useWorkspace(({ agents }) => agents);
  const tasks = useMembersRuns(run);
  const working = run.status === "running";
  const [open, setOpen] = useState(whole);
  const members = [run.lead, ...run.workers];
  const agentOf = (id: string) => agents.find((agent) => agent.id === id);
  const nameOf = (id: string) => members.find((member) => member.id === id)?.name ?? agentOf(id)?.name ?? "?";
  const plan = useWholeRun(tasks.findLast(({ teamStage }) => teamStage === "planning") ?? noTask);
  const check = useWholeRun(tasks.find(({ teamStage }) => teamStage === "review") ?? noTask);
  const assignments = useMemo(() => assignmentsOf(plan.output), [plan.output]);
  const notes = useMemo(() => notesOf(check.output), [check.output]);
  // Collapsed after a success, to leave the room to the answer. A team that was interrupted has no answer.
  const shown = working || open || run.status !== "completed";
  const turns = turnsOf(tasks);
  const failed = turns.filter(({ task }) => isOver(task) && task.status !== "completed");
  return (
    <section className={css.team} aria-label={t("The team's work", "Práce týmu")} aria-busy={working}>
      <header>
        <button type="button" aria-expanded={shown} disabled={working} onClick={() => setOpen(!open)}>
          <span className={css.faces}>
            {members.map(({ id }) => (
              <Avatar key={id} face={agentOf(id)?.avatar} size={26} />
            ))}
          </span>
          <strong>
            {run.status === "running" ? t("The team is working", "Tým pracuje") : endLabels[run.status]()}
          </strong>
          <small>
            {working ? (
              <Elapsed since={run.createdAt} />
            ) : (
              run.finishedAt && formatDuration(run.finishedAt - run.createdAt)
            )}
            {!shown &&
              failed.map(({ task }) => (
                <b key={task.id}>{` · ${t("{0} did not finish", "{0}: nedokončeno", nameOf(task.agentId))}`}</b>
              ))}
          </small>
          {!working && <ChevronRight aria-hidden />}
        </button>
        {working && (
          <Button size="small" icon={Square} onPress={() => stopTeam(run.id)}>
            {t("Stop the team", "Zastavit tým")}
          </Button>
        )}
        {!working && run.status !== "completed" && run.originConversation && tasks[0] && (
          <TryAgain chat={run.originConversation} run={run} first={tasks[0]} />
        )}
      </header>
      {/* In the chat, the answer tells why the team stopped. */}
      {!working && run.error && (whole || run.status !== "blocked") && <Problem problem={run.error} />}
      {shown && (
        <ol role="list">
          {turns.map((turn) => (
            <TurnLine
              key={turn.task.id}
              turn={turn}
              agent={agentOf(turn.task.agentId)}
              name={nameOf(turn.task.agentId)}
              assignment={(turn.kind === "again" ? notes : assignments).get(turn.task.agentId)}
            />
          ))}
          {comingWorkers(run).map(({ id, name }) => (
            <li key={`next-${id}`} data-coming>
              <div className={css.next}>
                <Avatar face={agentOf(id)?.avatar} size={26} />
                <strong>{name}</strong>
                <small>{t("up next", "je na řadě")}</small>
              </div>
              <p>{assignments.get(id)}</p>
            </li>
          ))}
        </ol>
      )}
    </section>
  );
}

/** The work of a team: who did what, who is working, and who comes next. */
export function TeamWork({ id, whole = false }: { id: string; whole?: boolean }) {
  const run = useTeamRun(id);
  return run ? <TeamRunDetails run={run} whole={whole} /> : null;
}
