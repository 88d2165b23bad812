import { useStore } from "../bridge/store";
import { t } from "../texts";
import { explain } from "../texts/problems";
import { writeDraft } from "./drafts";
import { away, newRequest, post } from "./talk/computer";
import { keptStore } from "./talk/device";
import { newChat, saveTodo, sendMessage } from "./talk/home";
import { Away } from "./talk/road";
import { bringFiles, dropFiles } from "./useFiles";

/** Content of a message field. */
export interface Written {
  /** Id of the field. */
  place: string;
  /** Name of the recipient. */
  to: string;
  text: string;
  files: number[];
}

/** Destination of a message: a chat, which is created if a project is given, or a new task. */
type Goal =
  | { agentId: string; conversationId: string; projectId?: string }
  | { title: string; due?: string; conversationId?: undefined };

/** A sent message, until the computer has answered. */
export interface Letter extends Written {
  goal: Goal;
  /** Id by which the computer recognizes a repeated request. */
  request: string;
  sentAt: number;
  /** Why it is not sent automatically. */
  problem?: string;
  isTakenBack?: boolean;
  /** Called after delivery. Not stored, so it is lost when the page is closed. */
  onArrival?: () => void;
}

const letters = keptStore<Letter[]>("tavrel-outbox", []);

const replace = (letter: Letter, ...next: Letter[]) =>
  letters.set((all) => all.flatMap((one) => (one === letter ? next : one)));

/** Milliseconds after which a message is no longer sent automatically. Then the user decides whether to send it. */
const longestGap = 60 * 60_000;

async function deliver(letter: Letter, start: number) {
  const { request, text, files, goal, sentAt, isTakenBack } = letter;
  // Cancel it there: it may have arrived, and only the answer was lost.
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

/** Sends the waiting messages of a place one after the other. */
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

/** Sends waiting messages as soon as the computer answers, whatever view is open. */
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

/** Cancels a message and puts its text back into the field. */
export function takeBack(letter: Letter) {
  const { place, to, text } = letter;
  writeDraft(place, to)((now) => [text, now].filter(Boolean).join("\n"));
  replace(letter, { ...letter, files: [], problem: undefined, isTakenBack: true });
  void go(place);
}

/** Returns the waiting messages of a place, or all of them. */
export const useLetters = (place?: string) =>
  useStore(letters, (all) => all.filter((one) => !one.isTakenBack && (!place || one.place === place)));
