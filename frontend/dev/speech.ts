/** Simulates dictation, which always gives the same text, and the transcription of a recording of one hour. */
import type { Workspace } from "./standInBackEnd.ts";

const total = 574_041_195;
let received = 0;
let downloading = false;

const status = () => ({ ready: received === total, downloading, received, total });

function download({ emit }: Workspace) {
  downloading = true;
  received = 0;
  const timer = setInterval(() => {
    received = Math.min(total, received + total / 8);
    emit("tavrel:speech-download", { received, total });
    if (received < total) return;
    clearInterval(timer);
    downloading = false;
    emit("tavrel:speech-download", { done: true, error: null });
  }, 250);
  return status();
}

function transcribe({ path }: { path: string }, { emit }: Workspace) {
  const length = 3480;
  let seconds = 0;
  return new Promise((resolve) => {
    const timer = setInterval(() => {
      emit("tavrel:recording-heard", { path, seconds, length });
      seconds += 120;
      if (seconds < length) return;
      clearInterval(timer);
      const name = path.replace(/^.*\/|\.[^.]+$/g, "");
      resolve({ path: `/home/me/transcripts/1/${name} – transcript.txt`, seconds: length, words: 8200 });
    }, 250);
  });
}

export const speechCommands = {
  speech_action: ({ action, payload }: { action: string; payload: any }, workspace: Workspace) => {
    if (action === "transcribe")
      return { text: payload.draft ? "Please write to better" : "Please write to Petr that his order is on its way." };
    if (action === "download") return download(workspace);
    return action === "warm" || status();
  },
  recording_action: ({ action, payload }: { action: string; payload: any }, workspace: Workspace) =>
    action === "cancel" || transcribe(payload, workspace),
};
