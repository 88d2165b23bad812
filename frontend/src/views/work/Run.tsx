import { EyeOff, MessageCircle, Square, Users } from "lucide-react";
import type { ReactNode } from "react";
import { useAnswerText, useSteps } from "../../bridge/live";
import type { Task } from "../../bridge/records";
import { askedOf, beginOf, hideRun, isOver, stopRun, tokensOf } from "../../bridge/runs";
import { useAnswer } from "../../bridge/useAnswer";
import { useToolRequests } from "../../bridge/waiting";
import { useWholeRun } from "../../bridge/wholeRuns";
import { loadRun, useWorkspace } from "../../bridge/workspace";
import { go, wayOn } from "../../frame/place";
import { Activity, DoingNow } from "../../parts/Activity";
import { RunApproval, ToolRequests } from "../../parts/Approval";
import { Badge } from "../../parts/Badge";
import { Button, IconButton } from "../../parts/Button";
import { Markdown } from "../../parts/Markdown";
import { Problem } from "../../parts/Page";
import { PaneHead } from "../../parts/Pane";
import { Plan } from "../../parts/Plan";
import { Working } from "../../parts/Progress";
import { Queued } from "./Queued";
import { RunChanges } from "../../parts/RunChanges";
import { besideAnswer } from "../../parts/steps";
import { problemOf } from "../../parts/problemOf";
import { formatAgo, formatDuration, formatNumber, t, useMinute } from "../../texts";
import { Face } from "../chat/Face";
import type { TeamTask } from "../team/team";
import { Elapsed } from "./Elapsed";
import { Gone } from "./Gone";
import { aboutOf, stateOf, useTaking } from "./runs";
import { useAbout } from "./useAbout";
import css from "./work.module.css";

function Head({ task }: { task: TeamTask }) {
  const { agent, project, name } = useTaking(task);
  const state = stateOf(task);
  const about = useAbout()(task);
  useMinute();
  const over = isOver(task);
  const putAway = async () => {
    const goOn = wayOn();
    await hideRun(task.id);
    goOn("work", "all");
  };
  return (
    <PaneHead
      back={{ label: t("All work", "Všechna práce"), onPress: () => go("work", "all") }}
      leading={<Face agent={agent} size={36} working={task.status === "running"} />}
      title={about}
      detail={[name, project?.name, formatAgo(task.finishedAt ?? task.createdAt)].filter(Boolean).join(" · ")}
    >
      {state && task.status !== "running" && <Badge tone={state.tone}>{state.label}</Badge>}
      {!over && task.status !== "waiting-approval" && (
        <Button size="small" icon={Square} onPress={() => stopRun(task.id)}>
          {t("Stop", "Zastavit")}
        </Button>
      )}
      {over && task.status !== "completed" && <IconButton icon={EyeOff} label={t("Hide", "Skrýt")} onPress={putAway} />}
      {task.teamRunId ? (
        <IconButton
          icon={Users}
          label={t("The team's work", "Práce týmu")}
          onPress={() => go("work", task.teamRunId!)}
        />
      ) : (
        <IconButton
          icon={MessageCircle}
          label={t("Open the chat", "Otevřít chat")}
          onPress={() => go("chat", task.conversationId)}
        />
      )}
    </PaneHead>
  );
}

const shown = (count: number) => (count > 0 ? formatNumber(count) : undefined);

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
        task.finishedAt && formatDuration(task.finishedAt - beginOf(task))
      ) : (
        <Elapsed since={beginOf(task)} />
      ),
    ],
    [t("Tokens read", "Přečtené tokeny"), shown(read)],
    [t("Tokens written", "Napsané tokeny"), shown(written)],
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
  const { name } = useTaking(task);
  const { activity } = useSteps(task);
  const writing = useAnswerText(task) !== "";
  const asks = useToolRequests(task.id).length > 0;
  if (task.status === "waiting-approval") return <RunApproval task={task} name={name} />;
  if (task.status === "running")
    return (
      <>
        <ToolRequests task={task} name={name} />
        {!asks && <DoingNow entries={activity} name={name} writing={writing} />}
      </>
    );
  if (!isOver(task))
    return (
      <p>
        <Queued task={task} name={name} />
      </p>
    );
  return task.error && task.status !== "cancelled" ? <Problem problem={problemOf(task)} /> : null;
}

function Found({ task: known }: { task: Task }) {
  const task = useWholeRun(known);
  const { activity, plan } = useSteps(task);
  const answer = useAnswerText(task);
  const asked = askedOf(task);
  const acted = activity.some(({ kind }) => kind !== "say");
  return (
    <article className={css.run}>
      <Head task={task} />
      <div className={css.scroll}>
        <div className={css.parts}>
          <div>
            {(task.scheduleId || asked.trim() !== aboutOf(task, undefined)) && (
              <blockquote className={css.asked}>{asked.trim()}</blockquote>
            )}
            <State task={task} />
            <RunChanges task={task} />
            {answer && <Markdown text={answer} growing={!isOver(task)} />}
          </div>
          <aside aria-label={t("Details", "Podrobnosti")}>
            {plan.length > 0 && <Plan steps={plan} />}
            <Facts task={task} />
            {acted && (
              <section>
                <h2>{t("Steps", "Kroky")}</h2>
                <Activity entries={besideAnswer(activity, answer)} working={task.status === "running"} />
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
  const looked = useAnswer(async () => {
    if (!task) await loadRun(id);
    return true;
  }, [id]);
  if (task) return <Found task={task} />;
  if (!looked.value && looked.problem === undefined) return <Working label={t("Searching…", "Hledá se…")} />;
  return <Gone />;
}
