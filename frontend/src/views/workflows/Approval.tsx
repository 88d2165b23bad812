import { Check } from "lucide-react";
import { useRef, useState } from "react";
import { latestAnswers, useLook } from "../../bridge/news";
import { chatOf } from "../../bridge/runs";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { useSettled } from "../../parts/Asking";
import { Button } from "../../parts/Button";
import { TextArea } from "../../parts/Field";
import { Markdown } from "../../parts/Markdown";
import { Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { t } from "../../texts";
import { type WorkflowRun, act } from "./workflows";
import css from "./workflows.module.css";

/** The answer of a step's agent, loaded from its run. The next agent gets it when the user approves. */
export function Result({ task: id, judged }: { task: string; judged: boolean }) {
  const { value: task, problem } = useAnswer(() => workspaceCall("task", { id, trimmed: true }), [id]);
  // Marks the chat as read, unless there are newer answers in it.
  const chat = task && chatOf(task);
  const isLatest = useWorkspace(({ tasks }) => chat !== undefined && latestAnswers(tasks)[chat]?.id === id);
  useLook(isLatest ? chat! : "");
  if (problem !== undefined) return <Problem problem={problem} />;
  if (!task) return <Working small label={t("Loading…", "Načítá se…")} />;
  return <Markdown text={task.output} judged={judged} />;
}

/** Lets the user approve the next step, with an optional note for its agent. */
export function Approval({ run }: { run: WorkflowRun }) {
  const [note, write] = useState("");
  const answers = useRef<HTMLDivElement>(null);
  const settled = useSettled(answers);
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
      <div ref={answers} {...settled}>
        <Button onPress={() => act("stop", { id: run.id })}>{t("Stop here", "Tady skončit")}</Button>
        <Button tone="main" icon={Check} onPress={() => act("approve", { id: run.id, note })}>
          {t("Continue", "Pokračovat")}
        </Button>
      </div>
    </div>
  );
}
