import { History, Square, Workflow } from "lucide-react";
import { type ReactNode, createContext, useContext } from "react";
import { useAnswerText, useSteps } from "../../bridge/live";
import type { Task } from "../../bridge/records";
import { startTimeOf, isOver, isShown, stopRun } from "../../bridge/runs";
import { useWaitingRuns, useWaitingWorkflows } from "../../bridge/waiting";
import { useWholeRun } from "../../bridge/wholeRuns";
import { useWorkspace } from "../../bridge/workspace";
import { linkTo, navigate } from "../../frame/route";
import { CurrentActivity } from "../../components/Activity";
import { RunApproval, ToolRequests } from "../../components/Approval";
import { Button } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Section } from "../../components/Page";
import { PaneHeader } from "../../components/Pane";
import { QueueReason } from "./QueueReason";
import { RunChanges } from "../../components/RunChanges";
import { formatAgo, truncate, t, useMinuteTick } from "../../texts";
import { Face } from "../chat/Face";
import { TeamWork } from "../team/TeamWork";
import type { TeamTask } from "../team/team";
import { Approval, StepResult } from "../workflows/Approval";
import type { WorkflowRun } from "../workflows/workflows";
import { Elapsed } from "./Elapsed";
import { runTitle, workPageId, useRunAssignment } from "./runs";
import { useRunTitle } from "./useRunTitle";
import css from "./work.module.css";

const RunTitleContext = createContext((task: Task) => runTitle(task, undefined));

function RunItem({ task, children }: { task: Task; children: (name: string) => ReactNode }) {
  const { agent, project, name } = useRunAssignment(task);
  const about = useContext(RunTitleContext)(task);
  useMinuteTick();
  const working = task.status === "running";
  const facts = [
    truncate(name),
    project && truncate(project.name),
    !working && formatAgo(task.finishedAt ?? task.createdAt),
  ];
  return (
    <li className={css.item}>
      <a href={linkTo("work", workPageId(task))}>
        <Face agent={agent} size={38} working={working} />
        <span>
          <strong>{about}</strong>
          <small>
            {facts.filter(Boolean).join(" · ")}
            {working && (
              <>
                {" · "}
                <Elapsed since={startTimeOf(task)} />
              </>
            )}
          </small>
        </span>
      </a>
      {children(name)}
    </li>
  );
}

/** A workflow that waits between two steps: the result of the last agent, and a form for continuing. */
function WaitingWorkflow({ run }: { run: WorkflowRun }) {
  useMinuteTick();
  const step = run.steps[run.step];
  const last = run.outputs.findLast(({ taskId }) => taskId);
  return (
    <li className={css.item}>
      <a href={linkTo("catalog", "workflows", run.workflowId)}>
        <span className={css.icon}>
          <Workflow aria-hidden />
        </span>
        <span>
          <strong>{step?.kind === "approve" ? step.text : run.name}</strong>
          <small>{[truncate(run.name), formatAgo(run.outputs.at(-1)?.at ?? run.createdAt)].join(" · ")}</small>
        </span>
      </a>
      {last?.taskId && (
        <div className={css.stepResult} tabIndex={0}>
          <StepResult forApproval task={last.taskId} />
        </div>
      )}
      <Approval run={run} />
    </li>
  );
}

function Decision({ task }: { task: Task }) {
  return (
    <RunItem task={task}>
      {(name) =>
        task.status === "waiting-approval" ? (
          <RunApproval task={task} name={name} />
        ) : task.status === "running" ? (
          <ToolRequests task={task} name={name} />
        ) : (
          <RunChanges task={task} />
        )
      }
    </RunItem>
  );
}

const ActiveTeam = ({ task }: { task: TeamTask }) => (
  <RunItem task={task}>{() => <TeamWork id={task.teamRunId!} />}</RunItem>
);

function ActiveRun({ task }: { task: Task }) {
  const run = useWholeRun(task);
  const { activity, plan } = useSteps(run);
  const writing = useAnswerText(run) !== "";
  const done = plan.filter(({ status }) => status === "completed").length;
  const stop = (
    <Button size="small" icon={Square} onPress={() => stopRun(task.id)}>
      {task.status === "running" ? t("Stop", "Zastavit") : t("Withdraw", "Vzít zpět")}
    </Button>
  );
  return (
    <RunItem task={task}>
      {(name) => (
        <div className={css.activity}>
          {task.status === "running" ? (
            <CurrentActivity entries={activity} name={name} writing={writing} />
          ) : (
            <p>
              <QueueReason task={task} name={name} />
            </p>
          )}
          {plan.length > 0 && (
            <progress
              max={plan.length}
              value={done}
              aria-label={t("{0} of {1} steps of the plan", "{0} z {1} kroků plánu", done, plan.length)}
            />
          )}
          {stop}
        </div>
      )}
    </RunItem>
  );
}

function NoCurrentWork({ hasRuns }: { hasRuns: boolean }) {
  return (
    <EmptyState
      title={t("All quiet", "Všude klid")}
      action={
        <>
          <Button tone="main" onPress={() => navigate("chat", "new")}>
            {t("Give an agent a task", "Zadat agentovi úkol")}
          </Button>
          {hasRuns && (
            <span className={css.onlyNarrow}>
              <Button icon={History} onPress={() => navigate("work", "all")}>
                {t("Finished work", "Hotová práce")}
              </Button>
            </span>
          )}
        </>
      }
    >
      {t(
        "No agent is working or waiting for your answer right now. You'll see everything your agents do here.",
        "Žádný agent právě nepracuje ani nečeká na vaši odpověď. Tady uvidíte vše, co vaši agenti dělají.",
      )}
    </EmptyState>
  );
}

/** Work that waits for the user and work in progress, for all agents. */
export function CurrentWork() {
  const waiting = useWaitingRuns();
  const unfinishedRuns = useWorkspace(({ tasks }) =>
    Object.values(tasks).filter((task) => isShown(task) && !isOver(task)),
  );
  const steps = useWaitingWorkflows() as unknown as WorkflowRun[];
  const decisions = useWorkspace(({ tasks }) => waiting.map((id) => tasks[id]).filter((task) => task !== undefined));
  const hasRuns = useWorkspace(({ tasks }) => Object.keys(tasks).length > 0);
  const working = unfinishedRuns.filter(({ id }) => !waiting.includes(id));
  const about = useRunTitle();
  if (decisions.length + steps.length + working.length === 0) return <NoCurrentWork hasRuns={hasRuns} />;
  return (
    <div className={css.run}>
      <PaneHeader
        back={{ label: t("Finished work", "Hotová práce"), onPress: () => navigate("work", "all") }}
        title={t("Now", "Teď")}
        detail={t("What's running and what's waiting for you", "Co se děje a co na vás čeká")}
      />
      <div className={css.scroll}>
        <RunTitleContext value={about}>
          <div className={css.currentWork}>
            {decisions.length + steps.length > 0 && (
              <Section title={t("Waiting for you", "Čeká na vás")}>
                <ul role="list" className={css.items}>
                  {decisions.map((task) => (
                    <Decision key={task.id} task={task} />
                  ))}
                  {steps.map((run) => (
                    <WaitingWorkflow key={run.id} run={run} />
                  ))}
                </ul>
              </Section>
            )}
            {working.length > 0 && (
              <Section title={t("Working", "Pracuje se")}>
                <ul role="list" className={css.items}>
                  {working.map((task: TeamTask) =>
                    task.teamRunId ? (
                      <ActiveTeam key={task.teamRunId} task={task} />
                    ) : (
                      <ActiveRun key={task.id} task={task} />
                    ),
                  )}
                </ul>
              </Section>
            )}
          </div>
        </RunTitleContext>
      </div>
    </div>
  );
}
