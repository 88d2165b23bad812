import { History, Square, Workflow } from "lucide-react";
import { type ReactNode, createContext, useContext } from "react";
import { useAnswerText, useSteps } from "../../bridge/live";
import type { Task } from "../../bridge/records";
import { beginOf, isOver, isShown, stopRun } from "../../bridge/runs";
import { useWaitingRuns, useWaitingWorkflows } from "../../bridge/waiting";
import { useWholeRun } from "../../bridge/wholeRuns";
import { useWorkspace } from "../../bridge/workspace";
import { address, go } from "../../frame/place";
import { DoingNow } from "../../parts/Activity";
import { RunApproval, ToolRequests } from "../../parts/Approval";
import { Button } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { Section } from "../../parts/Page";
import { PaneHead } from "../../parts/Pane";
import { Queued } from "./Queued";
import { RunChanges } from "../../parts/RunChanges";
import { formatAgo, inShort, t, useMinute } from "../../texts";
import { Face } from "../chat/Face";
import { TeamWork } from "../team/TeamWork";
import type { TeamTask } from "../team/team";
import { Approval, Result } from "../workflows/Approval";
import type { WorkflowRun } from "../workflows/workflows";
import { Elapsed } from "./Elapsed";
import { aboutOf, placeOfRun, useTaking } from "./runs";
import { useAbout } from "./useAbout";
import css from "./work.module.css";

const About = createContext((task: Task) => aboutOf(task, undefined));

function Piece({ task, children }: { task: Task; children: (name: string) => ReactNode }) {
  const { agent, project, name } = useTaking(task);
  const about = useContext(About)(task);
  useMinute();
  const working = task.status === "running";
  const facts = [
    inShort(name),
    project && inShort(project.name),
    !working && formatAgo(task.finishedAt ?? task.createdAt),
  ];
  return (
    <li className={css.piece}>
      <a href={address("work", placeOfRun(task))}>
        <Face agent={agent} size={38} working={working} />
        <span>
          <strong>{about}</strong>
          <small>
            {facts.filter(Boolean).join(" · ")}
            {working && (
              <>
                {" · "}
                <Elapsed since={beginOf(task)} />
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
function Step({ run }: { run: WorkflowRun }) {
  useMinute();
  const step = run.steps[run.step];
  const last = run.outputs.findLast(({ taskId }) => taskId);
  return (
    <li className={css.piece}>
      <a href={address("catalog", "workflows", run.workflowId)}>
        <span className={css.sign}>
          <Workflow aria-hidden />
        </span>
        <span>
          <strong>{step?.kind === "approve" ? step.text : run.name}</strong>
          <small>{[inShort(run.name), formatAgo(run.outputs.at(-1)?.at ?? run.createdAt)].join(" · ")}</small>
        </span>
      </a>
      {last?.taskId && (
        <div className={css.judged} tabIndex={0}>
          <Result judged task={last.taskId} />
        </div>
      )}
      <Approval run={run} />
    </li>
  );
}

function Decision({ task }: { task: Task }) {
  return (
    <Piece task={task}>
      {(name) =>
        task.status === "waiting-approval" ? (
          <RunApproval task={task} name={name} />
        ) : task.status === "running" ? (
          <ToolRequests task={task} name={name} />
        ) : (
          <RunChanges task={task} />
        )
      }
    </Piece>
  );
}

const TeamAtWork = ({ task }: { task: TeamTask }) => (
  <Piece task={task}>{() => <TeamWork id={task.teamRunId!} />}</Piece>
);

function AtWork({ task }: { task: Task }) {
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
    <Piece task={task}>
      {(name) => (
        <div className={css.doing}>
          {task.status === "running" ? (
            <DoingNow entries={activity} name={name} writing={writing} />
          ) : (
            <p>
              <Queued task={task} name={name} />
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
    </Piece>
  );
}

function Silence({ anything }: { anything: boolean }) {
  return (
    <Empty
      title={t("All quiet", "Všude klid")}
      action={
        <>
          <Button tone="main" onPress={() => go("chat", "new")}>
            {t("Give an agent a task", "Zadat agentovi úkol")}
          </Button>
          {anything && (
            <span className={css.onlyNarrow}>
              <Button icon={History} onPress={() => go("work", "all")}>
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
    </Empty>
  );
}

/** Work that waits for the user and work in progress, for all agents. */
export function Now() {
  const waiting = useWaitingRuns();
  const going = useWorkspace(({ tasks }) => Object.values(tasks).filter((task) => isShown(task) && !isOver(task)));
  const steps = useWaitingWorkflows() as unknown as WorkflowRun[];
  const decisions = useWorkspace(({ tasks }) => waiting.map((id) => tasks[id]).filter((task) => task !== undefined));
  const anything = useWorkspace(({ tasks }) => Object.keys(tasks).length > 0);
  const working = going.filter(({ id }) => !waiting.includes(id));
  const about = useAbout();
  if (decisions.length + steps.length + working.length === 0) return <Silence anything={anything} />;
  return (
    <div className={css.run}>
      <PaneHead
        back={{ label: t("Finished work", "Hotová práce"), onPress: () => go("work", "all") }}
        title={t("Now", "Teď")}
        detail={t("What's running and what's waiting for you", "Co se děje a co na vás čeká")}
      />
      <div className={css.scroll}>
        <About value={about}>
          <div className={css.goesOn}>
            {decisions.length + steps.length > 0 && (
              <Section title={t("Waiting for you", "Čeká na vás")}>
                <ul role="list" className={css.pieces}>
                  {decisions.map((task) => (
                    <Decision key={task.id} task={task} />
                  ))}
                  {steps.map((run) => (
                    <Step key={run.id} run={run} />
                  ))}
                </ul>
              </Section>
            )}
            {working.length > 0 && (
              <Section title={t("Working", "Pracuje se")}>
                <ul role="list" className={css.pieces}>
                  {working.map((task: TeamTask) =>
                    task.teamRunId ? (
                      <TeamAtWork key={task.teamRunId} task={task} />
                    ) : (
                      <AtWork key={task.id} task={task} />
                    ),
                  )}
                </ul>
              </Section>
            )}
          </div>
        </About>
      </div>
    </div>
  );
}
