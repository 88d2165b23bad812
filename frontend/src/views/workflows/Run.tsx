import { Check, Hand, MessageCircle, Pencil, Play, Square } from "lucide-react";
import { useState } from "react";
import { useAnswerText, useSteps } from "../../bridge/live";
import type { Task } from "../../bridge/records";
import { useToolRequests } from "../../bridge/waiting";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { go, wayOn } from "../../frame/place";
import { DoingNow } from "../../parts/Activity";
import { RunApproval, ToolRequests } from "../../parts/Approval";
import { Avatar } from "../../parts/Avatar";
import { Badge } from "../../parts/Badge";
import { Button, IconButton } from "../../parts/Button";
import { Markdown } from "../../parts/Markdown";
import { Select } from "../../parts/Menu";
import { Page, Problem } from "../../parts/Page";
import { RunChanges } from "../../parts/RunChanges";
import { Queued } from "../work/Queued";
import { formatMoment, t } from "../../texts";
import { Approval, Result } from "./Approval";
import { Start } from "./Start";
import {
  type Step,
  type Workflow,
  type WorkflowRun,
  act,
  isAtWork,
  startInWords,
  stateOf,
  useRuns,
  whyNotStarted,
} from "./workflows";
import css from "./workflows.module.css";

/** Current activity of the agent, and its questions. */
function Now({ task, name }: { task: Task; name: string }) {
  const { activity } = useSteps(task);
  const answer = useAnswerText(task);
  const asks = useToolRequests(task.id).length > 0;
  if (task.status === "waiting-approval") return <RunApproval task={task} name={name} />;
  if (task.status !== "running") return <Queued task={task} name={name} />;
  return (
    <>
      <ToolRequests task={task} name={name} />
      {!asks && <DoingNow entries={activity} name={name} writing={answer !== ""} />}
      {answer && <Markdown growing text={answer} />}
    </>
  );
}

function StepOfRun({ run, step, index }: { run: WorkflowRun; step: Step; index: number }) {
  const agent = useWorkspace(({ agents }) =>
    step.kind === "agent" ? agents.find(({ id }) => id === step.agentId) : undefined,
  );
  const task = useWorkspace(({ tasks }) => tasks[run.activeTaskId ?? ""]);
  const output = run.outputs.find((one) => one.step === index);
  const done = useWorkspace(({ tasks }) => tasks[output?.taskId ?? ""]);
  const isNow = index === run.step && isAtWork(run);
  const stopped = index === run.step && run.error;
  // The current step, or an interrupted one, has a chat as well.
  const given = index === run.step ? run.taskIds?.at(-1) : undefined;
  const chat = output?.taskId ?? (run.outputs.some(({ taskId }) => taskId === given) ? undefined : given);
  const last = run.outputs.findLast(({ kind }) => kind === "agent")?.step === index;
  const name = step.kind === "approve" ? t("Your approval", "Vaše schválení") : (agent?.name ?? t("Agent", "Agent"));
  return (
    <li data-state={output ? "done" : isNow ? "now" : "later"}>
      {step.kind === "approve" ? (
        <i aria-hidden>{output ? <Check /> : <Hand />}</i>
      ) : (
        <Avatar face={agent?.avatar} size={36} working={isNow && task?.status === "running"} />
      )}
      <div>
        <strong className="two-lines">{name}</strong>
        <p className={css.task}>{step.kind === "approve" ? step.text : step.prompt}</p>
        {output?.taskId && (
          <details className={css.output} open={last}>
            <summary>{t("What it wrote", "Co napsal")}</summary>
            <Result task={output.taskId} judged={last && run.status === "waiting"} />
          </details>
        )}
        {done && <RunChanges task={done} />}
        {output?.note && <blockquote>{output.note}</blockquote>}
        {isNow && run.status === "waiting" && <Approval run={run} />}
        {isNow && task && <Now task={task} name={name} />}
        {stopped && <Problem problem={run.error} />}
      </div>
      {chat && (
        <IconButton
          size="small"
          icon={MessageCircle}
          label={t("Open the chat", "Otevřít chat")}
          onPress={async () => {
            const goOn = wayOn();
            goOn("chat", (await workspaceCall("task", { id: chat, trimmed: true })).conversationId);
          }}
        />
      )}
    </li>
  );
}

/** A run of a workflow, step by step. Shows the latest one, or an earlier one that the user selects. */
export function RunPage({ workflow }: { workflow: Workflow }) {
  const runs = useRuns(workflow.id);
  const [chosen, choose] = useState<string>();
  const [starting, start] = useState(false);
  const run = runs.find(({ id }) => id === chosen) ?? runs[0];
  const state = run && stateOf(run);
  const idle: WorkflowRun = {
    ...workflow,
    workflowId: workflow.id,
    status: "cancelled",
    step: -1,
    outputs: [],
    createdAt: 0,
  };
  return (
    <Page
      title={workflow.name}
      lead={[startInWords(workflow), whyNotStarted(workflow)].filter(Boolean).join(" · ")}
      actions={
        <>
          <Button icon={Pencil} onPress={() => go("catalog", "workflows", workflow.id, "edit")}>
            {t("Edit", "Upravit")}
          </Button>
          {isAtWork(runs[0]) ? (
            <Button icon={Square} onPress={() => act("stop", { id: runs[0]!.id })}>
              {t("Stop", "Zastavit")}
            </Button>
          ) : (
            <Button tone="main" icon={Play} onPress={() => start(true)}>
              {t("Start", "Spustit")}
            </Button>
          )}
        </>
      }
    >
      {run && (
        <div className={css.which}>
          <Select
            label={t("Run", "Průběh")}
            value={run.id}
            options={runs.map(({ id, createdAt }) => ({ value: id, label: formatMoment(createdAt) }))}
            onChange={choose}
          />
          {state && (
            <Badge tone={state.tone} dot={run.status === "running"}>
              {state.label}
            </Badge>
          )}
        </div>
      )}
      <ol className={css.steps}>
        {(run ?? workflow).steps.map((step, index) => (
          <StepOfRun key={`${run?.id}-${index}`} run={run ?? idle} step={step} index={index} />
        ))}
      </ol>
      {starting && <Start workflow={workflow} onClose={() => start(false)} onStarted={() => choose(undefined)} />}
    </Page>
  );
}
