import { useStore } from "../bridge/store";
import { t } from "../texts";
import { explain } from "../texts/problems";
import { writeDraft } from "./drafts";
import { unreachable, newRequestId, post } from "./api/computer";
import { createPersistentStore } from "./api/device";
import { newChat, saveTodo, sendMessage } from "./api/home";
import { UnreachableError } from "./api/transport";
import { uploadFiles, removeFiles } from "./useFiles";

/** Content of a message field. */
export interface ComposedMessage {
  /** Id of the field. */
  place: string;
  /** Name of the recipient. */
  to: string;
  text: string;
  files: number[];
}

/** Destination of a message: a chat, which is created if a project is given, or a new task. */
type Destination =
  | { agentId: string; conversationId: string; projectId?: string }
  | { title: string; due?: string; conversationId?: undefined };

/** A sent message, until the computer has answered. */
export interface OutboxMessage extends ComposedMessage {
  goal: Destination;
  /** Id by which the computer recognizes a repeated request. */
  request: string;
  sentAt: number;
  /** Why it is not sent automatically. */
  problem?: string;
  /** The user has canceled it. It stays until the computer knows. */
  isTakenBack?: boolean;
  /** Called after delivery. Not stored, so it is lost when the page is closed. */
  onDelivered?: () => void;
}

const outbox = createPersistentStore<OutboxMessage[]>("tavrel-outbox", []);

const replace = (message: OutboxMessage, ...next: OutboxMessage[]) =>
  outbox.set((all) => all.flatMap((one) => (one === message ? next : one)));

/** Milliseconds after which a message is no longer sent automatically. Then the user decides whether to send it. */
const autoSendPeriod = 60 * 60_000;

async function deliver(message: OutboxMessage, start: number) {
  const { request, text, files, goal, sentAt, isTakenBack } = message;
  // Cancel it there: it may have arrived, and only the answer was lost.
  if (isTakenBack) return "agentId" in goal && post("/api/cancel", { taskId: request });
  if (start - sentAt > autoSendPeriod) throw t("The computer did not answer in time.", "Počítač neodpověděl včas.");
  if ("title" in goal) return saveTodo(goal, request);
  const paths = await uploadFiles(files);
  if (!outbox.get().includes(message)) return;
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

/** Sends the waiting messages of a field one after the other. */
async function sendWaiting(place: string) {
  if (busy.has(place)) return;
  busy.add(place);
  const start = Date.now();
  const next = () => outbox.get().find((one) => one.place === place && !one.problem);
  for (let message = next(); message; message = next()) {
    let problem: string | undefined;
    try {
      await deliver(message, start);
    } catch (failure) {
      if (failure instanceof UnreachableError) break;
      problem = explain(failure);
    }
    if (!outbox.get().includes(message)) continue; // canceled meanwhile
    if (problem && !message.isTakenBack) {
      replace(message, { ...message, problem });
    } else {
      removeFiles(message.files);
      replace(message);
      message.onDelivered?.();
    }
  }
  busy.delete(place);
}

/** Sends waiting messages as soon as the computer answers, whatever view is open. */
export function startOutbox() {
  const sendAll = () => {
    if (!unreachable.get()) for (const { place } of outbox.get()) void sendWaiting(place);
  };
  unreachable.subscribe(sendAll);
  sendAll();
}

export function send(written: ComposedMessage, goal: Destination, onDelivered?: () => void) {
  outbox.set((all) => [...all, { ...written, goal, onDelivered, request: newRequestId(), sentAt: Date.now() }]);
  return sendWaiting(written.place);
}

export function resend(message: OutboxMessage) {
  replace(message, { ...message, problem: undefined, sentAt: Date.now() });
  void sendWaiting(message.place);
}

/** Cancels a message and puts its text back into the field. */
export function cancelMessage(message: OutboxMessage) {
  const { place, to, text } = message;
  writeDraft(place, to)((now) => [text, now].filter(Boolean).join("\n"));
  replace(message, { ...message, files: [], problem: undefined, isTakenBack: true });
  void sendWaiting(place);
}

/** Returns the waiting messages of a field, or all of them. */
export const useOutbox = (place?: string) =>
  useStore(outbox, (all) => all.filter((one) => !one.isTakenBack && (!place || one.place === place)));
