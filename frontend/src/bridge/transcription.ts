import { call } from "./call";
import { listen } from "./events";
import { spokenLanguage } from "./speech";
import { createStore, useStore } from "./store";

/** Progress of a recording's transcription. */
export interface Transcription {
  /** How much of the recording has been transcribed. */
  seconds: number;
  /** Length of the recording. Undefined until the file was opened. */
  length?: number;
  /** When the first progress was reported, in milliseconds by the page's clock. */
  began?: number;
  stopping?: boolean;
  problem?: unknown;
}

declare module "./events" {
  interface Events {
    "tavrel:recording-heard": { path: string; seconds: number; length: number };
  }
}

const action = <Result>(name: "transcribe" | "cancel", payload: object) =>
  call("recording_action", { action: name, payload }) as Promise<Result>;

export const isRecordingFile = (path: string) => /\.(mp3|m4a|aac|mp4|wav|og[ga]|flac|opus)$/i.test(path);

const current = createStore<Record<string, Transcription>>({});
const finished = createStore(0);

const change = (path: string, next: (known: Transcription) => Transcription | undefined) =>
  current.set((all) => {
    const { [path]: known, ...others } = all;
    const changed = known && next(known);
    return changed ? { ...others, [path]: changed } : others;
  });

/**
 * Transcribes a recording and passes the path of the text file to `onText`. `useTranscription()` has the progress and the
 * error.
 */
export async function transcribe(path: string, onText: (path: string) => unknown): Promise<void> {
  current.set((all) => ({ ...all, [path]: { seconds: 0 } }));
  const end = listen("tavrel:recording-heard", (progress) => {
    if (progress.path !== path) return;
    const { seconds, length } = progress;
    change(path, (known) => ({ ...known, seconds, length, began: known.began ?? Date.now() }));
  });
  try {
    const { path: text } = await action<{ path: string }>("transcribe", { path, language: spokenLanguage() });
    await onText(text);
    change(path, () => undefined);
  } catch (problem) {
    change(path, ({ stopping }) => (stopping ? undefined : { seconds: 0, problem }));
  } finally {
    end();
    finished.set((count) => count + 1);
  }
}

/** Cancels a transcription. `stopping` is set until it has ended, which can take a moment. */
export async function cancelTranscription(path: string) {
  change(path, (known) => ({ ...known, stopping: true }));
  await action("cancel", {});
}

export const removeTranscription = (path: string) => change(path, () => undefined);

export const isTranscribing = () => Object.values(current.get()).some(({ problem }) => problem === undefined);

export const useTranscription = (path: string) => useStore(current, (all) => all[path]);

/** Changes whenever a transcription ends, since lists of files can have a new entry then. */
export const useFinishedTranscriptionCount = () => useStore(finished);
