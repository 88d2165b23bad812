import { ChevronRight, EyeOff, Play, RotateCcw } from "lucide-react";
import { memo, useCallback, useId, useMemo, useState } from "react";
import { call } from "../../bridge/call";
import { renewsAt } from "../../bridge/limits";
import { useAnswerText, useAttempts, useLive, useSteps } from "../../bridge/live";
import { type Agent, type Attempt, type Message, type StoredFile, type Task, secondsOf } from "../../bridge/records";
import { answerer, beginOf, hideRun, isOver, stopRun, tokensOf } from "../../bridge/runs";
import { useToolRequests } from "../../bridge/waiting";
import { useWholeRun } from "../../bridge/wholeRuns";
import { useWorkspace } from "../../bridge/workspace";
import { useAdvanced } from "../../frame/modes";
import { go } from "../../frame/place";
import { Activity, DoingNow } from "../../parts/Activity";
import { Suggested } from "../../parts/AnswerBlocks";
import { RunApproval } from "../../parts/Approval";
import { Button, IconButton } from "../../parts/Button";
import { CopyButton } from "../../parts/Code";
import { FileChip } from "../../parts/FileChip";
import { Markdown } from "../../parts/Markdown";
import { Problem } from "../../parts/Page";
import { Picture } from "../../parts/Picture";
import { Plan } from "../../parts/Plan";
import { Working } from "../../parts/Progress";
import { Queued } from "../work/Queued";
import { RunChanges } from "../../parts/RunChanges";
import type { Suggestion } from "../../parts/answerData";
import { endings } from "../../parts/endings";
import { MadeFiles, fileFinder } from "../../parts/madeFiles";
import { besideAnswer, ofThisTry } from "../../parts/steps";
import { problemOf } from "../../parts/problemOf";
import { counted, formatAgo, formatComing, formatDuration, formatNumber, t, useMinute } from "../../texts";
import { explain, explainIn } from "../../texts/problems";
import { ChangedBoard } from "../boards/ChangedBoard";
import { MadeMedia } from "../library/Made";
import { WrittenPosts } from "../posts/Waiting";
import { Together } from "../together/Together";
import { Attempts } from "./Attempts";
import { Face } from "./Face";
import { Files } from "./Files";
import { ToReport } from "./Reports";
import type { Node } from "./branches";
import { type VersionChoice, Versions } from "./Versions";
import css from "./chat.module.css";
import { takeSuggestion } from "./suggestion";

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
function Took({ task }: { task: Task }) {
  const advanced = useAdvanced();
  const { usage, model, finishedAt } = task;
  const tokens = tokensOf(task).total;
  const facts = [
    advanced && (usage?.actualModel || model),
    finishedAt && formatDuration(finishedAt - beginOf(task)),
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
              <Activity entries={besideAnswer(activity, answer)} working={running} />
            ) : (
              <Markdown text={notes!} />
            ))}
        </div>
      )}
    </>
  );
}

function Waiting({ task, name, started }: { task: Task; name: string; started: boolean }) {
  const { activity } = useSteps(task);
  const asks = useToolRequests(task.id).length > 0;
  if (task.status === "preparing-attachments")
    return <Working small label={t("Preparing your files…", "Připravují se vaše soubory…")} />;
  if (task.status === "waiting-approval") return <RunApproval task={task} name={name} />;
  if (task.status === "queued")
    return (
      <div className={css.ways}>
        <Working small label={<Queued task={task} name={name} />} />
        <Button size="small" tone="quiet" onPress={() => stopRun(task.id)}>
          {t("Withdraw", "Vzít zpět")}
        </Button>
      </div>
    );
  // A growing answer shows that something happens. Some programs only send the complete answer; until then, their
  // remarks show the progress.
  if (started && activity.length === 0) return null;
  const said = started ? undefined : ofThisTry(activity).findLast(({ kind }) => kind === "say");
  return (
    <>
      {said && <Markdown text={said.text} />}
      {!asks && <DoingNow entries={activity} name={name} writing={started} />}
    </>
  );
}

function AtLimit({ accountId }: { accountId: string }) {
  const renews = useWorkspace(({ accounts, settings }) => {
    const account = accounts.find(({ id }) => id === accountId);
    return account && renewsAt(account, settings);
  });
  useMinute();
  return (
    <Problem
      problem={
        renews
          ? t(
              "The account has reached its limit. Choose another model below and try again, or wait until it renews: {0}.",
              "Účet dosáhl svého limitu. Vyberte dole jiný model a zkuste to znovu, nebo počkejte, až se limit obnoví: {0}.",
              formatComing(new Date(renews * 1000)),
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
function Ending({
  task,
  started,
  latest,
  onRetry,
  onContinue,
}: Omit<AnswerProps, "task"> & { task: Task; started: boolean }) {
  const words = endings[task.status]?.();
  return (
    <>
      {words ? (
        <p className={css.ending}>{words}</p>
      ) : task.failureKind === "limit" ? (
        <>
          <AtLimit accountId={task.accountId} />
          {task.error && <p className={css.ending}>{explain(task.error)}</p>}
        </>
      ) : (
        <Problem problem={problemOf(task) || t("The agent gave no reason.", "Agent neuvedl důvod.")} />
      )}
      <div className={css.ways} data-past={!latest || undefined}>
        {task.failureKind === "signin" && (
          <Button size="small" tone="main" onPress={() => go("connections", "accounts")}>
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
          instead={<FileChip path={path} />}
        />
      ))}
    </div>
  );
}

const nobody = { id: "", output: "" } as Task;

interface Told {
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
  const run = useWholeRun(props.task ?? nobody, !message);
  const task = props.task && run;
  useMinute();
  const account = useWorkspace(({ accounts }) =>
    accounts.find(({ id }) => id === (task?.accountId ?? (message?.metadata as Task | null)?.accountId)),
  );
  const grown = useAnswerText(run);
  const attempts = useAttempts(run);
  const told = (message?.metadata ?? {}) as Told;
  const { notes, teamCheck } = told;
  const lost =
    (message as Node | undefined)?.unreadable && t("This message can't be read.", "Tuhle zprávu nejde přečíst.");
  const text = lost || (message ? explainIn(message.text, told.failure) : grown);
  const name = props.by ?? answerer(agent, account);
  const unsaved = useLive(task?.id ?? "").problem;
  const running = task !== undefined && !message && !isOver(task) && !unsaved;
  const findFile = useMemo(() => fileFinder(task), [task]);
  const take = useCallback(
    ({ prompt }: Suggestion) => takeSuggestion(agent?.id ?? "", task?.projectId ?? "", prompt),
    [agent?.id, task?.projectId],
  );
  const at = task?.finishedAt ?? secondsOf(message?.timestamp);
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
      <Attempts attempts={told.attempts ?? attempts} />
      {text && (
        <MadeFiles value={findFile}>
          <Suggested value={take}>
            <Markdown id={id} text={text} growing={running} />
          </Suggested>
        </MadeFiles>
      )}
      {told.reportConversation && <ToReport chat={told.reportConversation} />}
      {task ? <GeneratedPictures task={task} /> : <Files files={told.attachments ?? []} />}
      {task && <MadeMedia run={task.id} />}
      {task && <WrittenPosts run={task} />}
      {latest && task?.status === "completed" && <ChangedBoard task={task} />}
      {running && <Waiting task={task} name={name} started={text !== ""} />}
      {unsaved && <Problem problem={unsaved} />}
      {task?.notices?.map((notice) => (
        <p key={notice} className={css.ending}>
          {explain(notice)}
        </p>
      ))}
      {task && isOver(task) && <RunChanges task={task} />}
      {task && <Together task={task} name={name} unanswered={unanswered} />}
      {task && isOver(task) && task.status !== "completed" && !message && (
        <Ending {...props} task={task} started={text !== ""} />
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
          {task && <Took task={task} />}
        </footer>
      )}
    </article>
  );
});
