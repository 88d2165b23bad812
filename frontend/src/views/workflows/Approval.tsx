import { Check } from "lucide-react";
import { useRef, useState } from "react";
import { latestAnswers, useMarkAsSeen } from "../../bridge/unread";
import { chatOf } from "../../bridge/runs";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { useClickGuard } from "../../components/QuestionCard";
import { Button } from "../../components/Button";
import { TextArea } from "../../components/Field";
import { Markdown } from "../../components/Markdown";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { t } from "../../texts";
import { type WorkflowRun, workflowAction } from "./workflows";
import css from "./workflows.module.css";

/** The answer of a step's agent, loaded from its run. The next agent gets it when the user approves. */
export function StepResult({ task: id, forApproval }: { task: string; forApproval: boolean }) {
  const { value: task, problem } = useAsync(() => workspaceCall("task", { id, trimmed: true }), [id]);
  // Marks the chat as read, unless there are newer answers in it.
  const chat = task && chatOf(task);
  const isLatest = useWorkspace(({ tasks }) => chat !== undefined && latestAnswers(tasks)[chat]?.id === id);
  useMarkAsSeen(isLatest ? chat! : "");
  if (problem !== undefined) return <Problem problem={problem} />;
  if (!task) return <BusyIndicator small label={t("Loading…", "Načítá se…")} />;
  return <Markdown text={task.output} forApproval={forApproval} />;
}

/** Lets the user approve the next step, with an optional note for its agent. */
export function Approval({ run }: { run: WorkflowRun }) {
  const [note, write] = useState("");
  const answers = useRef<HTMLDivElement>(null);
  const clickGuard = useClickGuard(answers);
  return (
    <div className={css.approval}>
      <TextArea
        label={t("A note for the next agent", "Vzkaz pro dalšího agenta")}
        placeholder={t("Keep it short", "Ať je to krátké")}
        rows={2}
        maxLength={2000}
        value={note}
        onChange={write}
      />
      <div ref={answers} {...clickGuard}>
        <Button onPress={() => workflowAction("stop", { id: run.id })}>{t("Stop here", "Tady skončit")}</Button>
        <Button tone="main" icon={Check} onPress={() => workflowAction("approve", { id: run.id, note })}>
          {t("Continue", "Pokračovat")}
        </Button>
      </div>
    </div>
  );
}
