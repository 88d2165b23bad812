import { useMemo } from "react";
import { listen, type TaskProgress } from "./events";
import type { ActivityEntry, Attempt, PlanStep, Task } from "./records";
import { createStore, useStore } from "./store";
import { loadWholeRun } from "./wholeRuns";
import { refreshWorkspace, workspace } from "./workspace";

/** Data that a running task has sent since its record was read. */
export interface LiveData {
  /** Undefined until a part of it has arrived. */
  text?: string;
  /** Whether `text` contains all that was sent. False if the page began to listen later. */
  whole?: boolean;
  /**
   * Set while the record may be ahead of the events: its text, and the pieces received so far. Later pieces can repeat
   * text of the record.
   */
  ahead?: { record: string; received: string };
  activity: ActivityEntry[];
  /** Whether the folder's restore point exists, even if the record was read before that. */
  hasRestorePoint?: boolean;
  plan?: PlanStep[];
  attempts?: Attempt[];
  /** Why the finished answer could not be saved yet. */
  problem?: string;
}

/** Number of latest steps that are kept. The record has the first ones. More would make the page unresponsive. */
const maxSteps = 1000;
const nothing: LiveData = { activity: [] };
const none: ActivityEntry[] = [];
const live = createStore<Record<string, LiveData>>({});
const pendingData = new Map<string, LiveData>();
let isUpdateScheduled = false;

/** Appends a later piece to a text. The piece can overlap with the end of the text. */
export function joinOverlapping(text: string, piece: string): string {
  for (let shared = Math.min(text.length, piece.length); shared > 0; shared--) {
    if (text.endsWith(piece.slice(0, shared))) return text + piece.slice(shared);
  }
  return text + piece;
}

/** Pause after an update, as a multiple of its duration: three quarters of the time remain for user input. */
const pauseFactor = 3;
const maxPause = 1000;

// Agents can send many small pieces a second. The page applies them once per frame at most.
function applyPending() {
  const begin = performance.now();
  const changes = Object.fromEntries(pendingData);
  pendingData.clear();
  live.set((all) => ({ ...all, ...changes }));
  setTimeout(() => {
    const took = performance.now() - begin; // includes rendering
    setTimeout(scheduleUpdate, Math.min(pauseFactor * took, maxPause));
  });
}

function scheduleUpdate() {
  isUpdateScheduled = pendingData.size > 0;
  if (isUpdateScheduled) requestAnimationFrame(applyPending);
}

function change(id: string, next: (current: LiveData) => LiveData) {
  pendingData.set(id, next(pendingData.get(id) ?? live.get()[id] ?? nothing));
  if (!isUpdateScheduled) scheduleUpdate();
}

type LiveText = Pick<LiveData, "text" | "ahead">;

const mergeWithRecord = (record: string, received: string): LiveText =>
  record.includes(received)
    ? { text: record, ahead: { record, received } }
    : { text: joinOverlapping(record, received), ahead: undefined };

const appendPiece = ({ text = "", ahead }: LiveText, piece: string): LiveText =>
  ahead ? mergeWithRecord(ahead.record, ahead.received + piece) : { text: text + piece };

const withoutRestorePoint = (steps: ActivityEntry[]) => steps.filter(({ kind }) => kind !== "checkpoint");

export function withProgress(current: LiveData, progress: TaskProgress): LiveData {
  const { delta, partialOutput, activity, printed, plan, attempts, error } = progress;
  const { text, ahead }: LiveText = partialOutput === undefined ? current : { text: partialOutput };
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
    ...(delta === undefined ? { text, ahead } : appendPiece({ text, ahead }, delta)),
    whole: partialOutput !== undefined || current.whole,
    activity: activity ? [...done, ...activity].slice(-maxSteps) : done,
    hasRestorePoint: isSaved || current.hasRestorePoint,
    plan: plan ?? current.plan,
    attempts: attempts ?? current.attempts,
    problem: error ?? current.problem,
  };
}

/** Prepends the text that was written before the page began to listen. */
export const withEarlierText = (current: LiveData, earlier: string): LiveData =>
  current.whole ? current : { ...current, ...mergeWithRecord(earlier, current.text ?? "") };

/** Collects the data that running tasks send. Returns a function that stops this. */
export function watchRuns(): () => void {
  return listen("quarn:task-progress", (progress) => {
    const { id, delta, partialOutput, activity, printed, plan, status, error } = progress;
    if (id && status) void removeFinished(id);
    if (!id || (delta ?? partialOutput ?? activity ?? printed ?? plan ?? error) === undefined) return;
    const known = pendingData.has(id) || live.get()[id];
    change(id, (current) => withProgress(current, progress));
    if (!known) void loadEarlierText(id);
  });
}

/** Removes the live data of a finished task, since its record now contains all of it. */
async function removeFinished(id: string) {
  await refreshWorkspace();
  const task = workspace.get().tasks[id];
  if (task?.status === "running") return;
  // Load the complete text first, since the user may be reading it.
  if (task?.cut && live.get()[id]) await loadWholeRun(id).catch(() => undefined);
  pendingData.delete(id);
  live.set(({ [id]: _, ...others }) => others);
}

/** Loads what a task has written before the page was opened. */
async function loadEarlierText(id: string) {
  // The first output of a queued task is the only sign that it has started.
  if (workspace.get().tasks[id]?.status !== "running") void refreshWorkspace();
  const task = await loadWholeRun(id).catch(() => undefined);
  const before = task?.partialOutput;
  // Skip this if the task has ended meanwhile and its live data was removed.
  if (before && (pendingData.has(id) || live.get()[id])) change(id, (current) => withEarlierText(current, before));
}

/**
 * Removes markers for Tavrel, such as `[[tavrel:tools]]`, from the end of an answer. The last one can be incomplete.
 */
export const removeMarkers = (text: string): string =>
  text.includes("[[tavrel:")
    ? text.replace(/[ \t]*\[\[tavrel:(?!.*\]\().*(?:\]\][ \t]*$|(?![^]))/gm, "").trimEnd()
    : text;

type AnswerFields = Pick<Task, "id" | "output" | "partialOutput" | "cut"> & { error?: string | null };

export function answerOf({ output, partialOutput, error, cut }: Omit<AnswerFields, "id">, streamed?: string): string {
  if (output && !(cut && streamed)) return removeMarkers(output);
  const text = removeMarkers(streamed ?? partialOutput ?? "");
  // Some services send an error as their answer. Show it only once, as the error.
  return error?.includes(`: ${text.trim()}`) ? "" : text;
}

/** Returns the known part of a task's answer, also while it streams. */
export function useAnswerText(task: AnswerFields): string {
  const streamed = useStore(live, (all) => all[task.id]?.text);
  return answerOf(task, streamed);
}

const isSameStep = (left: ActivityEntry, right: ActivityEntry) => left.at === right.at && left.text === right.text;

/**
 * Merges stored steps with those received since. The two overlap, and either can be ahead. Of very long work, only the
 * first steps and the `last` ones are stored.
 */
export function mergeSteps(stored: ActivityEntry[], since: ActivityEntry[], last = none): ActivityEntry[] {
  const between = last.filter((entry) => !since.some((one) => isSameStep(entry, one)));
  if (between.length > 0) return [...stored, ...between, ...since];
  if (since.length === 0) return stored;
  const from = stored.findIndex((_, start) =>
    since.slice(0, stored.length - start).every((entry, index) => isSameStep(entry, stored[start + index]!)),
  );
  return from < 0 ? [...stored, ...since] : [...stored.slice(0, from), ...since, ...stored.slice(from + since.length)];
}

type StoredSteps = Pick<Task, "activity" | "lateSteps">;

/**
 * Returns the known steps of a task. Omits the step for the restore point once that exists, since the record may have
 * been read before.
 */
export function stepsOf(task: StoredSteps, { activity, hasRestorePoint }: LiveData): ActivityEntry[] {
  const stored = task.activity ?? none;
  return mergeSteps(hasRestorePoint ? withoutRestorePoint(stored) : stored, activity, task.lateSteps ?? none);
}

/** Returns the steps that a task has done so far, and its plan. */
export function useSteps(task: Pick<Task, "id" | "activity" | "lateSteps" | "plan">): {
  activity: ActivityEntry[];
  plan: PlanStep[];
} {
  const live = useLiveData(task.id);
  const { activity, hasRestorePoint, plan } = live;
  const all = useMemo(() => stepsOf(task, live), [task.activity, task.lateSteps, activity, hasRestorePoint]);
  return { activity: all, plan: plan ?? task.plan ?? [] };
}

/** Returns what other accounts did for a task before the current one took over. */
export function useAttempts(task: Pick<Task, "id" | "attempts">): Attempt[] {
  const { attempts } = useLiveData(task.id);
  return attempts ?? task.attempts ?? [];
}

export const useLiveData = (id: string): LiveData => useStore(live, (all) => all[id] ?? nothing);
