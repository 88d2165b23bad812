import { Check, Hand, MessageCircle, Pencil, Play, Square } from "lucide-react";
import { useState } from "react";
import { useAnswerText, useSteps } from "../../bridge/live";
import type { Task } from "../../bridge/records";
import { useToolRequests } from "../../bridge/waiting";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { navigate, deferNavigation } from "../../frame/route";
import { CurrentActivity } from "../../components/Activity";
import { RunApproval, ToolRequests } from "../../components/Approval";
import { Avatar } from "../../components/Avatar";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { Markdown } from "../../components/Markdown";
import { Select } from "../../components/Menu";
import { Page, Problem } from "../../components/Page";
import { RunChanges } from "../../components/RunChanges";
import { QueueReason } from "../work/QueueReason";
import { formatDateTime, t } from "../../texts";
import { Approval, StepResult } from "./Approval";
import { StartDialog } from "./StartDialog";
import {
  type Step,
  type Workflow,
  type WorkflowRun,
  workflowAction,
  isActive,
  startInWords,
  stateOf,
  useRuns,
  startProblem,
} from "./workflows";
import css from "./workflows.module.css";

/** Current activity of the agent, and its questions. */
function CurrentStep({ task, name }: { task: Task; name: string }) {
  const { activity } = useSteps(task);
  const answer = useAnswerText(task);
  const asks = useToolRequests(task.id).length > 0;
  if (task.status === "waiting-approval") return <RunApproval task={task} name={name} />;
  if (task.status !== "running") return <QueueReason task={task} name={name} />;
  return (
    <>
      <ToolRequests task={task} name={name} />
      {!asks && <CurrentActivity entries={activity} name={name} writing={answer !== ""} />}
      {answer && <Markdown streaming text={answer} />}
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
  const isNow = index === run.step && isActive(run);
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
            <StepResult task={output.taskId} forApproval={last && run.status === "waiting"} />
          </details>
        )}
        {done && <RunChanges task={done} />}
        {output?.note && <blockquote>{output.note}</blockquote>}
        {isNow && run.status === "waiting" && <Approval run={run} />}
        {isNow && task && <CurrentStep task={task} name={name} />}
        {stopped && <Problem problem={run.error} />}
      </div>
      {chat && (
        <IconButton
          size="small"
          icon={MessageCircle}
          label={t("Open the chat", "Otevřít chat")}
          onPress={async () => {
            const continueTo = deferNavigation();
            continueTo("chat", (await workspaceCall("task", { id: chat, trimmed: true })).conversationId);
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
  const [starting, setStarting] = useState(false);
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
      lead={[startInWords(workflow), startProblem(workflow)].filter(Boolean).join(" · ")}
      actions={
        <>
          <Button icon={Pencil} onPress={() => navigate("catalog", "workflows", workflow.id, "edit")}>
            {t("Edit", "Upravit")}
          </Button>
          {isActive(runs[0]) ? (
            <Button icon={Square} onPress={() => workflowAction("stop", { id: runs[0]!.id })}>
              {t("Stop", "Zastavit")}
            </Button>
          ) : (
            <Button tone="main" icon={Play} onPress={() => setStarting(true)}>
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
            options={runs.map(({ id, createdAt }) => ({ value: id, label: formatDateTime(createdAt) }))}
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
      {starting && (
        <StartDialog workflow={workflow} onClose={() => setStarting(false)} onStarted={() => choose(undefined)} />
      )}
    </Page>
  );
}
