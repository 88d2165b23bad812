import { useMemo } from "react";
import { listen, type TaskProgress } from "./events";
import type { ActivityEntry, Attempt, PlanStep, Task } from "./records";
import { createStore, useStore } from "./store";
import { loadWholeRun } from "./wholeRuns";
import { refreshWorkspace, workspace } from "./workspace";

/** What a running task has sent since it was last read from the workspace. */
export interface Live {
  /** Unknown until some of it was sent. */
  text?: string;
  /** Nothing of the text was sent before the page listened. */
  whole?: boolean;
  /** What the record said, as long as pieces of it are still to be heard: it may be ahead of them. */
  ahead?: { record: string; heard: string };
  activity: ActivityEntry[];
  /** The folder has its restore point, whatever the record said when it was read. */
  hasRestorePoint?: boolean;
  plan?: PlanStep[];
  attempts?: Attempt[];
  /** The answer has come, but could not be saved yet. */
  problem?: string;
}

/** So many of its latest steps; the record has the first ones. More would hold the whole page up. */
const mostSteps = 1000;
const nothing: Live = { activity: [] };
const none: ActivityEntry[] = [];
const live = createStore<Record<string, Live>>({});
const waiting = new Map<string, Live>();
let isDrawing = false;

/** Joins a text with a later piece that may begin inside it. */
export function join(text: string, piece: string): string {
  for (let shared = Math.min(text.length, piece.length); shared > 0; shared--) {
    if (text.endsWith(piece.slice(0, shared))) return text + piece.slice(shared);
  }
  return text + piece;
}

/** Three quarters of the time belong to the person, however long an answer takes to draw. */
const share = 3;
const longestPause = 1000;

// Several agents send many small pieces a second; the page takes them over once a picture, or less often.
function draw() {
  const begin = performance.now();
  const changes = Object.fromEntries(waiting);
  waiting.clear();
  live.set((all) => ({ ...all, ...changes }));
  setTimeout(() => {
    const took = performance.now() - begin; // with the picture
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
  // Some programs number their calls anew with each try.
  const step = printed ? current.activity.findLastIndex(({ call }) => call === printed.call) : -1;
  let done = printed
    ? current.activity.map((entry, at) =>
        at === step ? { ...entry, printed: printed.text, failed: printed.failed } : entry,
      )
    : current.activity;
  const last = done.at(-1);
  // What goes on in the background does so while the agent speaks.
  if (delta && last && !last.over && last.kind !== "background") done = [...done.slice(0, -1), { ...last, over: true }];
  // Nothing new means that what had to be done first is done.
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

/** What was written before the page listened comes before what it heard. */
export const withEarlier = (current: Live, earlier: string): Live =>
  current.whole ? current : { ...current, ...met(earlier, current.text ?? "") };

/** Collects what running tasks send; returns what ends it. */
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

/** The record of a finished task says all that was sent, so the page need not keep it twice. */
async function forgetFinished(id: string) {
  await refreshWorkspace();
  const task = workspace.get().tasks[id];
  if (task?.status === "running") return;
  // Somebody may be reading what has just been written.
  if (task?.cut && live.get()[id]) await loadWholeRun(id).catch(() => undefined);
  waiting.delete(id);
  live.set(({ [id]: _, ...others }) => others);
}

/** The page may have been opened while the task was already writing. */
async function catchUp(id: string) {
  // A task that waited for its turn says only by its first words that it has begun.
  if (workspace.get().tasks[id]?.status !== "running") void refreshWorkspace();
  const task = await loadWholeRun(id).catch(() => undefined);
  const before = task?.partialOutput;
  // It may have ended while that was read, and is forgotten then.
  if (before && (waiting.has(id) || live.get()[id])) change(id, (current) => withEarlier(current, before));
}

/** Agents end their answers with marks for the program, such as `[[tavrel:tools]]`; the last one may still be growing. */
export const withoutMarks = (text: string): string =>
  text.includes("[[tavrel:")
    ? text.replace(/[ \t]*\[\[tavrel:(?!.*\]\().*(?:\]\][ \t]*$|(?![^]))/gm, "").trimEnd()
    : text;

type Answered = Pick<Task, "id" | "output" | "partialOutput" | "cut"> & { error?: string | null };

export function answerOf({ output, partialOutput, error, cut }: Omit<Answered, "id">, growing?: string): string {
  if (output && !(cut && growing)) return withoutMarks(output);
  const text = withoutMarks(growing ?? partialOutput ?? "");
  // Some services send their refusal as an answer; it is shown once, as the reason.
  return error?.includes(`: ${text.trim()}`) ? "" : text;
}

/** The answer of a task as far as it is known, also while it grows. */
export function useAnswerText(task: Answered): string {
  const growing = useStore(live, (all) => all[task.id]?.text);
  return answerOf(task, growing);
}

const same = (left: ActivityEntry, right: ActivityEntry) => left.at === right.at && left.text === right.text;

/**
 * Puts what was stored and what came since together. The two overlap, and either may be ahead. Of very long work the
 * first and the `last` steps were stored.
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

/** The record may have been read while the folder was being saved. */
export function stepsOf(task: Stored, { activity, hasRestorePoint }: Live): ActivityEntry[] {
  const stored = task.activity ?? none;
  return joinEntries(hasRestorePoint ? withoutRestorePoint(stored) : stored, activity, task.lateSteps ?? none);
}

/** What a task has done so far and what it has planned. */
export function useSteps(task: Pick<Task, "id" | "activity" | "lateSteps" | "plan">): {
  activity: ActivityEntry[];
  plan: PlanStep[];
} {
  const live = useLive(task.id);
  const { activity, hasRestorePoint, plan } = live;
  const all = useMemo(() => stepsOf(task, live), [task.activity, task.lateSteps, activity, hasRestorePoint]);
  return { activity: all, plan: plan ?? task.plan ?? [] };
}

/** What other accounts did of a task before the present one went on. */
export function useAttempts(task: Pick<Task, "id" | "attempts">): Attempt[] {
  const { attempts } = useLive(task.id);
  return attempts ?? task.attempts ?? [];
}

export const useLive = (id: string): Live => useStore(live, (all) => all[id] ?? nothing);
