import { EyeOff, MessageCircle, Square, Users } from "lucide-react";
import type { ReactNode } from "react";
import { useAnswerText, useSteps } from "../../bridge/live";
import type { Task } from "../../bridge/records";
import { userPromptOf, startTimeOf, hideRun, isOver, stopRun, tokensOf } from "../../bridge/runs";
import { useAsync } from "../../bridge/useAsync";
import { useToolRequests } from "../../bridge/waiting";
import { useWholeRun } from "../../bridge/wholeRuns";
import { loadRun, useWorkspace } from "../../bridge/workspace";
import { navigate, deferNavigation } from "../../frame/route";
import { Activity, CurrentActivity } from "../../components/Activity";
import { RunApproval, ToolRequests } from "../../components/Approval";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { Markdown } from "../../components/Markdown";
import { Problem } from "../../components/Page";
import { PaneHeader } from "../../components/Pane";
import { Plan } from "../../components/Plan";
import { BusyIndicator } from "../../components/Progress";
import { QueueReason } from "./QueueReason";
import { RunChanges } from "../../components/RunChanges";
import { omitAnswerMessages } from "../../components/agentSteps";
import { failureMessage } from "../../components/failureMessage";
import { formatAgo, formatDuration, formatNumber, t, useMinuteTick } from "../../texts";
import { Face } from "../chat/Face";
import type { TeamTask } from "../team/team";
import { Elapsed } from "./Elapsed";
import { RunNotFound } from "./RunNotFound";
import { runTitle, stateOf, useRunAssignment } from "./runs";
import { useRunTitle } from "./useRunTitle";
import css from "./work.module.css";

function RunHeader({ task }: { task: TeamTask }) {
  const { agent, project, name } = useRunAssignment(task);
  const state = stateOf(task);
  const title = useRunTitle()(task);
  useMinuteTick();
  const over = isOver(task);
  const hide = async () => {
    const continueTo = deferNavigation();
    await hideRun(task.id);
    continueTo("work", "all");
  };
  return (
    <PaneHeader
      back={{ label: t("All work", "Všechna práce"), onPress: () => navigate("work", "all") }}
      leading={<Face agent={agent} size={36} working={task.status === "running"} />}
      title={title}
      detail={[name, project?.name, formatAgo(task.finishedAt ?? task.createdAt)].filter(Boolean).join(" · ")}
    >
      {state && task.status !== "running" && <Badge tone={state.tone}>{state.label}</Badge>}
      {!over && task.status !== "waiting-approval" && (
        <Button size="small" icon={Square} onPress={() => stopRun(task.id)}>
          {t("Stop", "Zastavit")}
        </Button>
      )}
      {over && task.status !== "completed" && <IconButton icon={EyeOff} label={t("Hide", "Skrýt")} onPress={hide} />}
      {task.teamRunId ? (
        <IconButton
          icon={Users}
          label={t("The team's work", "Práce týmu")}
          onPress={() => navigate("work", task.teamRunId!)}
        />
      ) : (
        <IconButton
          icon={MessageCircle}
          label={t("Open the chat", "Otevřít chat")}
          onPress={() => navigate("chat", task.conversationId)}
        />
      )}
    </PaneHeader>
  );
}

const formatCount = (count: number) => (count > 0 ? formatNumber(count) : undefined);

function Facts({ task }: { task: Task }) {
  const account = useWorkspace(({ accounts }) => accounts.find(({ id }) => id === task.accountId));
  const { usage } = task;
  const { read, written } = tokensOf(task);
  const facts: [string, ReactNode][] = [
    [t("Account", "Účet"), account?.alias],
    [t("Model", "Model"), usage?.actualModel || task.model],
    [
      t("Duration", "Doba trvání"),
      isOver(task) ? (
        task.finishedAt && formatDuration(task.finishedAt - startTimeOf(task))
      ) : (
        <Elapsed since={startTimeOf(task)} />
      ),
    ],
    [t("Tokens read", "Přečtené tokeny"), formatCount(read)],
    [t("Tokens written", "Napsané tokeny"), formatCount(written)],
    [t("Folder", "Složka"), task.executionMode === "work" && task.workingFolderCanonical],
  ];
  return (
    <dl className={css.facts}>
      {facts
        .filter(([, value]) => value)
        .map(([name, value]) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{value}</dd>
          </div>
        ))}
    </dl>
  );
}

/** The decision that the run needs, its current activity, or its error. */
function State({ task }: { task: Task }) {
  const { name } = useRunAssignment(task);
  const { activity } = useSteps(task);
  const writing = useAnswerText(task) !== "";
  const needsApproval = useToolRequests(task.id).length > 0;
  if (task.status === "waiting-approval") return <RunApproval task={task} name={name} />;
  if (task.status === "running")
    return (
      <>
        <ToolRequests task={task} name={name} />
        {!needsApproval && <CurrentActivity entries={activity} name={name} writing={writing} />}
      </>
    );
  if (!isOver(task))
    return (
      <p>
        <QueueReason task={task} name={name} />
      </p>
    );
  return task.error && task.status !== "cancelled" ? <Problem problem={failureMessage(task)} /> : null;
}

function RunDetails({ task: known }: { task: Task }) {
  const task = useWholeRun(known);
  const { activity, plan } = useSteps(task);
  const answer = useAnswerText(task);
  const prompt = userPromptOf(task);
  const hasSteps = activity.some(({ kind }) => kind !== "say");
  return (
    <article className={css.run}>
      <RunHeader task={task} />
      <div className={css.scroll}>
        <div className={css.parts}>
          <div>
            {(task.scheduleId || prompt.trim() !== runTitle(task, undefined)) && (
              <blockquote className={css.asked}>{prompt.trim()}</blockquote>
            )}
            <State task={task} />
            <RunChanges task={task} />
            {answer && <Markdown text={answer} streaming={!isOver(task)} />}
          </div>
          <aside aria-label={t("Details", "Podrobnosti")}>
            {plan.length > 0 && <Plan steps={plan} />}
            <Facts task={task} />
            {hasSteps && (
              <section>
                <h2>{t("Steps", "Kroky")}</h2>
                <Activity entries={omitAnswerMessages(activity, answer)} working={task.status === "running"} />
              </section>
            )}
          </aside>
        </div>
      </div>
    </article>
  );
}

/** A run with everything that it did. */
export function Run({ id }: { id: string }) {
  const task = useWorkspace(({ tasks }) => tasks[id]);
  const loaded = useAsync(async () => {
    if (!task) await loadRun(id);
    return true;
  }, [id]);
  if (task) return <RunDetails task={task} />;
  if (!loaded.value && loaded.problem === undefined) return <BusyIndicator label={t("Searching…", "Hledá se…")} />;
  return <RunNotFound />;
}
