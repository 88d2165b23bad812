import { useEffect, useMemo, useState } from "react";
import { Refusal } from "../../bridge/call";
import { listen } from "../../bridge/events";
import { wordsFor } from "../../bridge/lookedFor";
import { type Conversation, type Organization, type Task, secondsOf } from "../../bridge/records";
import { isOver, isShown } from "../../bridge/runs";
import { useStore } from "../../bridge/store";
import { useAnswer } from "../../bridge/useAnswer";
import { loadRunsOf, refreshWorkspace, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { useTeamsOf } from "../team/team";
import type { VersionChoice } from "./Versions";
import { type Node, closeGaps, endOf, inLine, readBranch } from "./branches";
import { newestOf, readImported } from "./imported";
import { organized } from "./organize";
import { buildTimeline } from "./timeline";

interface Stored {
  header: Conversation & { currentNode?: string | null };
  organization: Organization;
  messages: Node[];
  /** Number of earlier messages, which are loaded on demand. */
  earlier?: number;
}

interface Loaded extends Stored {
  /** The messages as the back end returned them. */
  stored: Node[];
}

/** Number of messages that are loaded when a chat opens. */
const atFirst = 500;

/** Least-recently-used cache of chats, so that returning to one shows it at once. */
const recent = new Map<string, Loaded>();
const kept = 12;

function remember(id: string, loaded: Loaded) {
  recent.delete(id);
  recent.set(id, loaded);
  for (const oldest of recent.keys()) {
    if (recent.size <= kept) break;
    recent.delete(oldest);
  }
}

/**
 * Drops the chat from the cache and throws the error. The back end reports the same error for a deleted chat and for a
 * failing workspace, but with the latter, loading the chat's runs would have failed before.
 */
function forget(id: string, problem: Error): never {
  recent.delete(id);
  const isGone = problem.message === "Local database operation failed; data was not reset";
  throw isGone ? new Refusal("Conversation not found") : problem;
}

const holds = ({ earlier, stored }: Loaded, wanted: number) => !earlier || stored.length >= wanted;

/** Loads the wanted number of messages, or more. If some are cached, requests only the newest ones. */
async function fetchChat(id: string, wanted: number): Promise<Stored> {
  const ask = (newest: number): Promise<Stored> =>
    workspaceCall("conversation", { id, passOver: true, newest: newest < Infinity ? newest : undefined }).catch(
      (problem) => forget(id, problem),
    );
  const known = recent.get(id);
  if (!known || !holds(known, wanted)) return ask(wanted);
  // Another import can change any message of an imported chat, or add its pictures.
  if (known.header.type !== "native") return ask(known.earlier ? known.stored.length : Infinity);
  const fresh = await ask(atFirst);
  if (!fresh.earlier) return fresh;
  const place = known.stored.findIndex((message) => message.id === fresh.messages[0]!.id);
  if (place < 0 || (known.earlier ?? 0) + place !== fresh.earlier) return ask(wanted);
  return { ...fresh, earlier: known.earlier, messages: [...known.stored.slice(0, place), ...fresh.messages] };
}

/** Loads the chat. Its stored organization replaces an earlier local change. */
async function loadAnew(id: string, wanted: number): Promise<Loaded> {
  const changed = organized.get()[id];
  const loaded = await load(id, wanted);
  organized.set((all) => (changed && all[id] === changed ? { ...all, [id]: loaded.organization } : all));
  return loaded;
}

async function load(id: string, wanted: number): Promise<Loaded> {
  const { messages: stored, ...chat } = await fetchChat(id, wanted);
  if (stored.some(({ unreadable }) => unreadable)) void refreshWorkspace(); // shows the offer to repair it
  const { type, currentNode } = chat.header;
  const isHere = ({ id, sourceId }: Node) => (sourceId ?? id) === currentNode;
  if (chat.earlier && currentNode && !stored.some(isHere)) return load(id, Infinity);
  // The parent of the first message is not loaded. That message only serves as the parent of the second one.
  const messages = type === "native" ? inLine(stored).slice(chat.earlier ? 1 : 0) : closeGaps(stored);
  if (type === "imported") chat.header.currentNode ??= newestOf(messages);
  const loaded = { ...chat, stored, messages };
  remember(id, loaded);
  return loaded;
}

/** Loads a chat before it opens, so that its text field is there at once and no key press is lost. */
export const makeReady = (id: string) => loadAnew(id, atFirst).catch(() => undefined);

const taskOf = ({ metadata }: Node) => (metadata as { taskId?: string } | null)?.taskId;

/** Returns the messages of the branch to show, its end, and the runs that belong to it. */
function readWay(loaded: Loaded | undefined, known: readonly Task[], chosen: string | undefined) {
  const all = loaded?.messages ?? [];
  const said = new Set(all.map(taskOf));
  const first = loaded?.earlier ? secondsOf(all[0]!.timestamp) : -Infinity;
  const tasks = known.filter(({ id, createdAt }) => said.has(id) || createdAt > first);
  // A rewritten message is in its place as soon as it is sent, unless its run ended before the message was stored.
  const anew = tasks.findLast(
    (task) => task.branch != null && !said.has(task.id) && (!isOver(task) || task.userMessageFor),
  );
  const newest = loaded?.header.type === "native" ? (anew?.branch ?? all.at(-1)?.id) : loaded?.header.currentNode;
  const end = chosen ?? newest;
  const branch = readBranch(all, end);
  // The message from which the chat was rewritten is not loaded yet.
  const breaksOff = !!loaded?.earlier && branch.messages[0] !== all[0];
  const shown = new Set(branch.messages.map(taskOf));
  const runs = tasks.filter(({ id }) => shown.has(id) || !said.has(id));
  const isImported = loaded?.header.type === "imported";
  const read = isImported ? readImported(branch.messages, loaded.header.provider) : undefined;
  return { ...branch, ...read, end, newest, runs, breaksOff };
}

const statuses = (tasks: readonly { id: string; status: string }[]) =>
  tasks.map(({ id, status }) => id + status).join();

/** Returns a chat with its runs. Use it in a component whose key is the chat's id. */
export function useChat(id: string) {
  const tasks = useWorkspace(({ tasks }) => Object.values(tasks).filter((task) => task.conversationId === id));
  const known = useWorkspace(({ chats }) => chats.has(id));
  const teams = useTeamsOf(id);
  // A search result can be anywhere in the chat, so all messages are loaded.
  const [wanted, want] = useState(() => (wordsFor(id) ? Infinity : atFirst));
  const answer = useAnswer(
    () => (known ? loadAnew(id, wanted) : loadRunsOf(id).then(() => undefined)),
    [id, known && statuses(tasks), statuses(teams), wanted],
  );
  const { reload } = answer;
  // The model may have been changed on the phone.
  useEffect(() => listen("quarn:task-progress", ({ status }) => status === "phone-updated" && void reload()), [reload]);
  const before = recent.get(id);
  const loaded = answer.value ?? (before && holds(before, wanted) ? before : undefined);
  const changed = useStore(organized, (all) => all[id]);
  const organization = useMemo(() => loaded && { ...loaded.organization, ...changed }, [loaded, changed]);
  const [chosen, choose] = useState<string>();
  const way = useMemo(() => readWay(loaded, tasks, chosen), [loaded, tasks, chosen]);
  const entries = useMemo(() => buildTimeline(way.messages, way.runs), [way]);
  const loadEarlier = () => loaded?.earlier && want(way.breaksOff ? Infinity : loaded.stored.length * 5);
  const isShort = way.breaksOff && way.messages.length < 100;
  useEffect(() => void (isShort && loadEarlier()), [isShort, loaded]);

  const versions = useMemo(() => {
    const onChoose = (node: Node) => choose(endOf(loaded?.messages ?? [], node));
    const choices = new Map<string | undefined, VersionChoice>();
    for (const [id, versions] of way.versions)
      choices.set(way.moved?.get(id) ?? id, { versions, at: versions.findIndex((one) => one.id === id), onChoose });
    return choices;
  }, [way, loaded]);
  return {
    header: loaded?.header,
    organization,
    /** Without runs that the app starts for itself. */
    tasks: tasks.filter(isShown),
    hasTeam: teams.some(({ status }) => status === "running"),
    entries,
    versions,
    loadEarlier,
    loadAll: () => want(Infinity),
    /** Id of the message after which the next one continues, undefined for the end of the chat. */
    branch: loaded?.header.type === "imported" || way.end !== way.newest ? (way.end ?? undefined) : undefined,
    showNewest: () => choose(undefined),
    problem: loaded ? undefined : answer.problem,
    reload: answer.reload,
  };
}
