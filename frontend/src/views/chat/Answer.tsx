import { ChevronRight, EyeOff, Play, RotateCcw } from "lucide-react";
import { memo, useCallback, useId, useMemo, useState } from "react";
import { call } from "../../bridge/call";
import { limitResetsAt } from "../../bridge/limits";
import { useAnswerText, useAttempts, useLiveData, useSteps } from "../../bridge/live";
import {
  type Agent,
  type Attempt,
  type Message,
  type StoredFile,
  type Task,
  parseTimestamp,
} from "../../bridge/records";
import { answererName, startTimeOf, hideRun, isOver, stopRun, tokensOf } from "../../bridge/runs";
import { useToolRequests } from "../../bridge/waiting";
import { useWholeRun } from "../../bridge/wholeRuns";
import { useWorkspace } from "../../bridge/workspace";
import { useAdvanced } from "../../frame/modes";
import { navigate } from "../../frame/route";
import { Activity, CurrentActivity } from "../../components/Activity";
import { SuggestionContext } from "../../components/AnswerBlocks";
import { RunApproval } from "../../components/Approval";
import { Button, IconButton } from "../../components/Button";
import { CopyButton } from "../../components/Code";
import { FileChip } from "../../components/FileChip";
import { Markdown } from "../../components/Markdown";
import { Problem } from "../../components/Page";
import { Picture } from "../../components/Picture";
import { Plan } from "../../components/Plan";
import { BusyIndicator } from "../../components/Progress";
import { QueueReason } from "../work/QueueReason";
import { RunChanges } from "../../components/RunChanges";
import type { Suggestion } from "../../components/answerData";
import { endMessages } from "../../components/endMessages";
import { FileFinderContext, createFileFinder } from "../../components/outputFiles";
import { omitAnswerMessages, stepsOfCurrentAttempt } from "../../components/agentSteps";
import { failureMessage } from "../../components/failureMessage";
import { counted, formatAgo, formatFutureTime, formatDuration, formatNumber, t, useMinuteTick } from "../../texts";
import { explain, explainIn } from "../../texts/problems";
import { ChangedBoard } from "../boards/ChangedBoard";
import { RunMedia } from "../library/RunMedia";
import { WrittenPosts } from "../posts/WaitingPosts";
import { RunResults } from "../runResults/RunResults";
import { Attempts } from "./Attempts";
import { Face } from "./Face";
import { MessageFiles } from "./MessageFiles";
import { ReportButton } from "./ReportsMenu";
import type { MessageNode } from "./branches";
import { type VersionChoice, Versions } from "./Versions";
import css from "./chat.module.css";
import { acceptSuggestion } from "./suggestion";

export interface AnswerProps {
  /** Name of the author, if it was not an agent of Tavrel. */
  by?: string;
  task?: Task;
  message?: Message;
  agent: Agent | undefined;
  /** Whether this is the newest answer, whose buttons are always visible. */
  latest: boolean;
  /** The user has written nothing since. */
  unanswered: boolean;
  versions?: VersionChoice;
  onRetry: (task: Task) => unknown;
  onContinue: (task: Task) => unknown;
}

/** Duration, token count and model of an answer. */
function AnswerFacts({ task }: { task: Task }) {
  const advanced = useAdvanced();
  const { usage, model, finishedAt } = task;
  const tokens = tokensOf(task).total;
  const facts = [
    advanced && (usage?.actualModel || model),
    finishedAt && formatDuration(finishedAt - startTimeOf(task)),
    tokens > 0 &&
      t("{0} tokens", "{0} tokenů", formatNumber(tokens, { notation: "compact", maximumSignificantDigits: 2 })),
  ].filter(Boolean);
  return <small>{facts.join(" · ")}</small>;
}

function Steps({ task, notes, answer }: { task: Task; notes?: string; answer: string }) {
  const [open, setOpen] = useState(false);
  const { activity, plan } = useSteps(useWholeRun(task, open));
  const running = task.status === "running";
  const count = Math.max(activity.filter(({ kind }) => kind !== "say").length, task.steps ?? 0);
  return (
    <>
      {plan.length > 0 && <Plan steps={plan} />}
      {(count > 0 || notes) && (
        <div className={css.steps}>
          <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
            <ChevronRight aria-hidden />
            {count > 0
              ? counted(count, ["{0} step", "{0} steps"], ["{0} krok", "{0} kroky", "{0} kroků"])
              : t("Working notes", "Poznámky z práce")}
          </button>
          {open &&
            (count > 0 ? (
              <Activity entries={omitAnswerMessages(activity, answer)} working={running} />
            ) : (
              <Markdown text={notes!} />
            ))}
        </div>
      )}
    </>
  );
}

function RunProgress({ task, name, started }: { task: Task; name: string; started: boolean }) {
  const { activity } = useSteps(task);
  const asks = useToolRequests(task.id).length > 0;
  if (task.status === "preparing-attachments")
    return <BusyIndicator small label={t("Preparing your files…", "Připravují se vaše soubory…")} />;
  if (task.status === "waiting-approval") return <RunApproval task={task} name={name} />;
  if (task.status === "queued")
    return (
      <div className={css.buttons}>
        <BusyIndicator small label={<QueueReason task={task} name={name} />} />
        <Button size="small" tone="quiet" onPress={() => stopRun(task.id)}>
          {t("Withdraw", "Vzít zpět")}
        </Button>
      </div>
    );
  // A growing answer shows that something happens. Some programs only send the complete answer; until then, their
  // remarks show the progress.
  if (started && activity.length === 0) return null;
  const said = started ? undefined : stepsOfCurrentAttempt(activity).findLast(({ kind }) => kind === "say");
  return (
    <>
      {said && <Markdown text={said.text} />}
      {!asks && <CurrentActivity entries={activity} name={name} writing={started} />}
    </>
  );
}

function LimitProblem({ accountId }: { accountId: string }) {
  const renews = useWorkspace(({ accounts, settings }) => {
    const account = accounts.find(({ id }) => id === accountId);
    return account && limitResetsAt(account, settings);
  });
  useMinuteTick();
  return (
    <Problem
      problem={
        renews
          ? t(
              "The account has reached its limit. Choose another model below and try again, or wait until it renews: {0}.",
              "Účet dosáhl svého limitu. Vyberte dole jiný model a zkuste to znovu, nebo počkejte, až se limit obnoví: {0}.",
              formatFutureTime(new Date(renews * 1000)),
            )
          : t(
              "The account has reached its limit. Choose another model below and try again, or wait until it renews.",
              "Účet dosáhl svého limitu. Vyberte dole jiný model a zkuste to znovu, nebo počkejte, až se limit obnoví.",
            )
      }
    />
  );
}

/** Explains why a run has no complete answer, and offers ways to continue. */
function IncompleteAnswer({
  task,
  started,
  latest,
  onRetry,
  onContinue,
}: Omit<AnswerProps, "task"> & { task: Task; started: boolean }) {
  const words = endMessages[task.status]?.();
  return (
    <>
      {words ? (
        <p className={css.endMessage}>{words}</p>
      ) : task.failureKind === "limit" ? (
        <>
          <LimitProblem accountId={task.accountId} />
          {task.error && <p className={css.endMessage}>{explain(task.error)}</p>}
        </>
      ) : (
        <Problem problem={failureMessage(task) || t("The agent gave no reason.", "Agent neuvedl důvod.")} />
      )}
      <div className={css.buttons} data-past={!latest || undefined}>
        {task.failureKind === "signin" && (
          <Button size="small" tone="main" onPress={() => navigate("connections", "accounts")}>
            {t("Go to accounts", "K účtům")}
          </Button>
        )}
        {started && (
          <Button size="small" icon={Play} onPress={() => onContinue(task)}>
            {t("Continue", "Pokračovat")}
          </Button>
        )}
        <Button size="small" icon={RotateCcw} onPress={() => onRetry(task)}>
          {t("Try again", "Zkusit znovu")}
        </Button>
        <IconButton size="small" icon={EyeOff} label={t("Hide", "Skrýt")} onPress={() => hideRun(task.id)} />
      </div>
    </>
  );
}

function GeneratedPictures({ task }: { task: Task }) {
  if (!task.generatedImages?.length) return null;
  return (
    <div className={css.files}>
      {task.generatedImages.map(({ path }, index) => (
        <Picture
          key={path}
          id={path}
          name={path.split("/").pop() ?? path}
          load={() => call("generated_image", { id: task.id, index })}
          fallback={<FileChip path={path} />}
        />
      ))}
    </div>
  );
}

const noTask = { id: "", output: "" } as Task;

interface AnswerMetadata {
  notes?: string;
  attempts?: Attempt[];
  attachments?: StoredFile[];
  teamCheck?: { by: string | null };
  reportConversation?: string;
  /** A message from the back end within the text, to be translated. */
  failure?: string;
}

export const Answer = memo(function Answer(props: AnswerProps) {
  const { message, agent, latest, unanswered, versions, onRetry } = props;
  const id = useId();
  const run = useWholeRun(props.task ?? noTask, !message);
  const task = props.task && run;
  useMinuteTick();
  const account = useWorkspace(({ accounts }) =>
    accounts.find(({ id }) => id === (task?.accountId ?? (message?.metadata as Task | null)?.accountId)),
  );
  const streamedText = useAnswerText(run);
  const attempts = useAttempts(run);
  const metadata = (message?.metadata ?? {}) as AnswerMetadata;
  const { notes, teamCheck } = metadata;
  const lost =
    (message as MessageNode | undefined)?.unreadable && t("This message can't be read.", "Tuhle zprávu nejde přečíst.");
  const text = lost || (message ? explainIn(message.text, metadata.failure) : streamedText);
  const name = props.by ?? answererName(agent, account);
  const unsaved = useLiveData(task?.id ?? "").problem;
  const running = task !== undefined && !message && !isOver(task) && !unsaved;
  const findFile = useMemo(() => createFileFinder(task), [task]);
  const take = useCallback(
    ({ prompt }: Suggestion) => acceptSuggestion(agent?.id ?? "", task?.projectId ?? "", prompt),
    [agent?.id, task?.projectId],
  );
  const at = task?.finishedAt ?? parseTimestamp(message?.timestamp);
  return (
    <article
      className={css.answer}
      aria-busy={running}
      aria-label={t("Answer from {0}", "Odpověď, {0}", name)}
      aria-describedby={id}
    >
      <header>
        <Face agent={agent} size={26} working={task?.status === "running"} />
        <h2 className="two-lines">{name}</h2>
        {at > 0 && !running && <small>{formatAgo(at)}</small>}
        {teamCheck?.by && <small>{t("team answer", "odpověď týmu")}</small>}
        {versions && <Versions {...versions} />}
      </header>
      {task && <Steps task={task} notes={notes} answer={text} />}
      <Attempts attempts={metadata.attempts ?? attempts} />
      {text && (
        <FileFinderContext value={findFile}>
          <SuggestionContext value={take}>
            <Markdown id={id} text={text} streaming={running} />
          </SuggestionContext>
        </FileFinderContext>
      )}
      {metadata.reportConversation && <ReportButton chat={metadata.reportConversation} />}
      {task ? <GeneratedPictures task={task} /> : <MessageFiles files={metadata.attachments ?? []} />}
      {task && <RunMedia run={task.id} />}
      {task && <WrittenPosts run={task} />}
      {latest && task?.status === "completed" && <ChangedBoard task={task} />}
      {running && <RunProgress task={task} name={name} started={text !== ""} />}
      {unsaved && <Problem problem={unsaved} />}
      {task?.notices?.map((notice) => (
        <p key={notice} className={css.endMessage}>
          {explain(notice)}
        </p>
      ))}
      {task && isOver(task) && <RunChanges task={task} />}
      {task && <RunResults task={task} name={name} unanswered={unanswered} />}
      {task && isOver(task) && task.status !== "completed" && !message && (
        <IncompleteAnswer {...props} task={task} started={text !== ""} />
      )}
      {text && !running && (
        <footer data-latest={latest || undefined}>
          <CopyButton formatted text={text} label={t("Copy the answer", "Kopírovat odpověď")} />
          {task?.status === "completed" && (
            <IconButton
              size="small"
              icon={RotateCcw}
              label={t("Ask again", "Zeptat se znovu")}
              onPress={() => onRetry(task)}
            />
          )}
          {task && <AnswerFacts task={task} />}
        </footer>
      )}
    </article>
  );
});
