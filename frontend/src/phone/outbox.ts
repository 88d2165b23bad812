import { useStore } from "../bridge/store";
import { t } from "../texts";
import { explain } from "../texts/problems";
import { writeDraft } from "./drafts";
import { away, newRequest, post } from "./talk/computer";
import { keptStore } from "./talk/device";
import { newChat, saveTodo, sendMessage } from "./talk/home";
import { Away } from "./talk/road";
import { bringFiles, dropFiles } from "./useFiles";

/** What stood in a field. */
export interface Written {
  /** Where the field is. */
  place: string;
  /** For whom it was. */
  to: string;
  text: string;
  files: number[];
}

/** A chat, which is begun where it names a project, or a new task. */
type Goal = { agentId: string; conversationId: string; projectId?: string } | { title: string; due?: string };

/** What was sent, until the computer has answered. */
export interface Letter extends Written {
  goal: Goal;
  /** By this name the computer knows it when it comes again. */
  request: string;
  sentAt: number;
  /** Why it doesn't go by itself. */
  problem?: string;
  isTakenBack?: boolean;
  /** Lasts as long as the page. */
  onArrival?: () => void;
}

const letters = keptStore<Letter[]>("tavrel-outbox", []);

const replace = (letter: Letter, ...next: Letter[]) =>
  letters.set((all) => all.flatMap((one) => (one === letter ? next : one)));

/** After a longer gap the person decides anew. */
const longestGap = 60 * 60_000;

async function deliver(letter: Letter, start: number) {
  const { request, text, files, goal, sentAt, isTakenBack } = letter;
  // It may have come, and only the answer was lost.
  if (isTakenBack) return "agentId" in goal && post("/api/cancel", { taskId: request });
  if (start - sentAt > longestGap) throw t("The computer did not answer in time.", "Počítač neodpověděl včas.");
  if ("title" in goal) return saveTodo(goal, request);
  const paths = await bringFiles(files);
  if (!letters.get().includes(letter)) return;
  const { agentId, conversationId, projectId } = goal;
  if (projectId) await newChat(agentId, projectId, conversationId);
  const words =
    text.trim() ||
    t(
      "Look at the attached files and tell me what is in them.",
      "Podívej se na přiložené soubory a řekni mi, co v nich je.",
    );
  await sendMessage({ agentId, conversationId, text: words, files: paths }, request);
}

const busy = new Set<string>();

/** Sends what waits in a place, in its order. */
async function go(place: string) {
  if (busy.has(place)) return;
  busy.add(place);
  const start = Date.now();
  const next = () => letters.get().find((one) => one.place === place && !one.problem);
  for (let letter = next(); letter; letter = next()) {
    let problem: string | undefined;
    try {
      await deliver(letter, start);
    } catch (failure) {
      if (failure instanceof Away) break;
      problem = explain(failure);
    }
    if (!letters.get().includes(letter)) continue; // taken back meanwhile
    if (problem && !letter.isTakenBack) {
      replace(letter, { ...letter, problem });
    } else {
      dropFiles(letter.files);
      replace(letter);
      letter.onArrival?.();
    }
  }
  busy.delete(place);
}

/** What waits goes as soon as the computer answers, whatever the person looks at. */
export function followOutbox() {
  const goOn = () => {
    if (!away.get()) for (const { place } of letters.get()) void go(place);
  };
  away.subscribe(goOn);
  goOn();
}

export function send(written: Written, goal: Goal, onArrival?: () => void) {
  letters.set((all) => [...all, { ...written, goal, onArrival, request: newRequest(), sentAt: Date.now() }]);
  return go(written.place);
}

export function sendAgain(letter: Letter) {
  replace(letter, { ...letter, problem: undefined, sentAt: Date.now() });
  void go(letter.place);
}

/** Gives it back to its field. */
export function takeBack(letter: Letter) {
  const { place, to, text } = letter;
  writeDraft(place, to)((now) => [text, now].filter(Boolean).join("\n"));
  replace(letter, { ...letter, files: [], problem: undefined, isTakenBack: true });
  void go(place);
}

/** What waits in a place, or everywhere. */
export const useLetters = (place?: string) =>
  useStore(letters, (all) => all.filter((one) => !one.isTakenBack && (!place || one.place === place)));
