import { useMemo } from "react";
import { listen, type TaskProgress } from "./events";
import type { ActivityEntry, Attempt, PlanStep, Task } from "./records";
import { createStore, useStore } from "./store";
import { loadWholeRun } from "./wholeRuns";
import { refreshWorkspace, workspace } from "./workspace";

/** Data that a running task has sent since its record was read. */
export interface Live {
  /** Undefined until a part of it has arrived. */
  text?: string;
  /** Whether `text` contains all that was sent. False if the page began to listen later. */
  whole?: boolean;
  /**
   * The text of the record and the pieces received since. Set while the record can contain text whose events are still
   * to come.
   */
  ahead?: { record: string; heard: string };
  activity: ActivityEntry[];
  /** Whether the folder's restore point exists, even if the record was read before that. */
  hasRestorePoint?: boolean;
  plan?: PlanStep[];
  attempts?: Attempt[];
  /** Why the finished answer could not be saved yet. */
  problem?: string;
}

/** Number of latest steps that are kept. The record has the first ones. More would make the page unresponsive. */
const mostSteps = 1000;
const nothing: Live = { activity: [] };
const none: ActivityEntry[] = [];
const live = createStore<Record<string, Live>>({});
const waiting = new Map<string, Live>();
let isDrawing = false;

/** Appends a later piece to a text. The piece can overlap with the end of the text. */
export function join(text: string, piece: string): string {
  for (let shared = Math.min(text.length, piece.length); shared > 0; shared--) {
    if (text.endsWith(piece.slice(0, shared))) return text + piece.slice(shared);
  }
  return text + piece;
}

/** Pause after an update, as a multiple of its duration: three quarters of the time remain for user input. */
const share = 3;
const longestPause = 1000;

// Agents can send many small pieces a second. The page applies them once per frame at most.
function draw() {
  const begin = performance.now();
  const changes = Object.fromEntries(waiting);
  waiting.clear();
  live.set((all) => ({ ...all, ...changes }));
  setTimeout(() => {
    const took = performance.now() - begin; // includes rendering
    setTimeout(goOn, Math.min(share * took, longestPause));
  });
}

function goOn() {
  isDrawing = waiting.size > 0;
  if (isDrawing) requestAnimationFrame(draw);
}

function change(id: string, next: (current: Live) => Live) {
  waiting.set(id, next(waiting.get(id) ?? live.get()[id] ?? nothing));
  if (!isDrawing) goOn();
}

type Text = Pick<Live, "text" | "ahead">;

const met = (record: string, heard: string): Text =>
  record.includes(heard) ? { text: record, ahead: { record, heard } } : { text: join(record, heard), ahead: undefined };

const grown = ({ text = "", ahead }: Text, piece: string): Text =>
  ahead ? met(ahead.record, ahead.heard + piece) : { text: text + piece };

const withoutRestorePoint = (steps: ActivityEntry[]) => steps.filter(({ kind }) => kind !== "checkpoint");

export function withProgress(current: Live, progress: TaskProgress): Live {
  const { delta, partialOutput, activity, printed, plan, attempts, error } = progress;
  const { text, ahead }: Text = partialOutput === undefined ? current : { text: partialOutput };
  // The last match, since some programs reuse call ids when they retry.
  const step = printed ? current.activity.findLastIndex(({ call }) => call === printed.call) : -1;
  let done = printed
    ? current.activity.map((entry, at) =>
        at === step ? { ...entry, printed: printed.text, failed: printed.failed } : entry,
      )
    : current.activity;
  const last = done.at(-1);
  // Text from the agent ends the last step, unless that runs in the background.
  if (delta && last && !last.over && last.kind !== "background") done = [...done.slice(0, -1), { ...last, over: true }];
  // An empty list means that the restore point has been created.
  const isSaved = activity?.length === 0;
  if (isSaved) done = withoutRestorePoint(done);
  return {
    ...(delta === undefined ? { text, ahead } : grown({ text, ahead }, delta)),
    whole: partialOutput !== undefined || current.whole,
    activity: activity ? [...done, ...activity].slice(-mostSteps) : done,
    hasRestorePoint: isSaved || current.hasRestorePoint,
    plan: plan ?? current.plan,
    attempts: attempts ?? current.attempts,
    problem: error ?? current.problem,
  };
}

/** Prepends the text that was written before the page began to listen. */
export const withEarlier = (current: Live, earlier: string): Live =>
  current.whole ? current : { ...current, ...met(earlier, current.text ?? "") };

/** Collects the data that running tasks send. Returns a function that stops this. */
export function followRuns(): () => void {
  return listen("quarn:task-progress", (progress) => {
    const { id, delta, partialOutput, activity, printed, plan, status, error } = progress;
    if (id && status) void forgetFinished(id);
    if (!id || (delta ?? partialOutput ?? activity ?? printed ?? plan ?? error) === undefined) return;
    const known = waiting.has(id) || live.get()[id];
    change(id, (current) => withProgress(current, progress));
    if (!known) void catchUp(id);
  });
}

/** Removes the live data of a finished task, since its record now contains all of it. */
async function forgetFinished(id: string) {
  await refreshWorkspace();
  const task = workspace.get().tasks[id];
  if (task?.status === "running") return;
  // Load the complete text first, since the user may be reading it.
  if (task?.cut && live.get()[id]) await loadWholeRun(id).catch(() => undefined);
  waiting.delete(id);
  live.set(({ [id]: _, ...others }) => others);
}

/** Loads what a task has written before the page was opened. */
async function catchUp(id: string) {
  // The first output of a queued task is the only sign that it has started.
  if (workspace.get().tasks[id]?.status !== "running") void refreshWorkspace();
  const task = await loadWholeRun(id).catch(() => undefined);
  const before = task?.partialOutput;
  // Skip this if the task has ended meanwhile and its live data was removed.
  if (before && (waiting.has(id) || live.get()[id])) change(id, (current) => withEarlier(current, before));
}

/**
 * Removes markers for Tavrel, such as `[[tavrel:tools]]`, from the end of an answer. The last one can be incomplete.
 */
export const withoutMarks = (text: string): string =>
  text.includes("[[tavrel:")
    ? text.replace(/[ \t]*\[\[tavrel:(?!.*\]\().*(?:\]\][ \t]*$|(?![^]))/gm, "").trimEnd()
    : text;

type Answered = Pick<Task, "id" | "output" | "partialOutput" | "cut"> & { error?: string | null };

export function answerOf({ output, partialOutput, error, cut }: Omit<Answered, "id">, growing?: string): string {
  if (output && !(cut && growing)) return withoutMarks(output);
  const text = withoutMarks(growing ?? partialOutput ?? "");
  // Some services send an error as their answer. Show it only once, as the error.
  return error?.includes(`: ${text.trim()}`) ? "" : text;
}

/** Returns the known part of a task's answer, also while it streams. */
export function useAnswerText(task: Answered): string {
  const growing = useStore(live, (all) => all[task.id]?.text);
  return answerOf(task, growing);
}

const same = (left: ActivityEntry, right: ActivityEntry) => left.at === right.at && left.text === right.text;

/**
 * Merges stored steps with those received since. The two overlap, and either can be ahead. Of very long work, only the
 * first steps and the `last` ones are stored.
 */
export function joinEntries(stored: ActivityEntry[], since: ActivityEntry[], last = none): ActivityEntry[] {
  const between = last.filter((entry) => !since.some((one) => same(entry, one)));
  if (between.length > 0) return [...stored, ...between, ...since];
  if (since.length === 0) return stored;
  const from = stored.findIndex((_, start) =>
    since.slice(0, stored.length - start).every((entry, index) => same(entry, stored[start + index]!)),
  );
  return from < 0 ? [...stored, ...since] : [...stored.slice(0, from), ...since, ...stored.slice(from + since.length)];
}

type Stored = Pick<Task, "activity" | "lateSteps">;

/**
 * Returns the known steps of a task. Omits the step for the restore point once that exists, since the record may have
 * been read before.
 */
export function stepsOf(task: Stored, { activity, hasRestorePoint }: Live): ActivityEntry[] {
  const stored = task.activity ?? none;
  return joinEntries(hasRestorePoint ? withoutRestorePoint(stored) : stored, activity, task.lateSteps ?? none);
}

/** Returns the steps that a task has done so far, and its plan. */
export function useSteps(task: Pick<Task, "id" | "activity" | "lateSteps" | "plan">): {
  activity: ActivityEntry[];
  plan: PlanStep[];
} {
  const live = useLive(task.id);
  const { activity, hasRestorePoint, plan } = live;
  const all = useMemo(() => stepsOf(task, live), [task.activity, task.lateSteps, activity, hasRestorePoint]);
  return { activity: all, plan: plan ?? task.plan ?? [] };
}

/** Returns what other accounts did for a task before the current one took over. */
export function useAttempts(task: Pick<Task, "id" | "attempts">): Attempt[] {
  const { attempts } = useLive(task.id);
  return attempts ?? task.attempts ?? [];
}

export const useLive = (id: string): Live => useStore(live, (all) => all[id] ?? nothing);
