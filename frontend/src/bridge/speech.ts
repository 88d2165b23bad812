import { currentLanguage, isLanguage } from "../texts";
import { call } from "./call";
import { listen } from "./events";
import { createStore, useStore } from "./store";

/** State of the speech recognition model and its download. */
interface SpeechModel {
  ready: boolean;
  downloading: boolean;
  received: number;
  total: number;
  /** Why the last download failed. */
  problem?: string;
}

interface Actions {
  warm: { payload: {}; result: true };
  status: { payload: {}; result: SpeechModel };
  download: { payload: { replace?: boolean }; result: SpeechModel };
  transcribe: { payload: { audio: string; language: string; draft?: boolean }; result: { text: string } };
}

declare module "./events" {
  interface Events {
    "tavrel:speech-download": { received: number; total: number } | { done: true; error: string | null };
  }
}

export const speechAction = <Name extends keyof Actions>(action: Name, payload: Actions[Name]["payload"]) =>
  call("speech_action", { action, payload }) as Promise<Actions[Name]["result"]>;

/**
 * Returns the language that the user speaks. "auto" if Tavrel and the system have different languages, which is common:
 * then it is detected from the speech.
 */
export function spokenLanguage(): string {
  const system = navigator.languages.map((tag) => tag.split("-")[0]!.toLowerCase()).find(isLanguage);
  return system === undefined || system === currentLanguage() ? currentLanguage() : "auto";
}

const model = createStore<SpeechModel | undefined>(undefined);
let isWatching = false;

function watchDownload() {
  if (isWatching) return;
  isWatching = true;
  listen("tavrel:speech-download", (event) => {
    if (!("done" in event)) return model.set((known) => known && { ...known, ...event });
    void loadStatus(event.error ?? undefined);
  });
  listen("bridge:reconnected", () => void loadStatus());
}

/** Queries the state of the model. The last error is kept until another download begins. */
async function loadStatus(problem = model.get()?.problem): Promise<SpeechModel> {
  const status = { ...(await speechAction("status", {})), problem };
  model.set(status);
  return status;
}

export const checkSpeechModel = () => {
  watchDownload();
  return loadStatus();
};

export async function downloadSpeechModel(replace = false): Promise<void> {
  watchDownload();
  model.set(await speechAction("download", { replace }));
}

/** Undefined until the state was queried for the first time. */
export const useSpeechModel = () => useStore(model);
