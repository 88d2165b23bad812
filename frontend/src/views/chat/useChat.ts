import { useEffect, useMemo, useState } from "react";
import { BackendError } from "../../bridge/call";
import { listen } from "../../bridge/events";
import { searchWordsFor } from "../../bridge/searchHit";
import { type Conversation, type Organization, type Task, parseTimestamp } from "../../bridge/records";
import { isOver, isShown } from "../../bridge/runs";
import { useStore } from "../../bridge/store";
import { useAsync } from "../../bridge/useAsync";
import { loadRunsOf, refreshWorkspace, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { useTeamsOf } from "../team/team";
import type { VersionChoice } from "./Versions";
import { type MessageNode, closeGaps, findBranchEnd, addParentIds, readBranch } from "./branches";
import { findNewest, readImported } from "./imported";
import { localChanges } from "./organize";
import { buildTimeline } from "./timeline";

interface StoredChat {
  header: Conversation & { currentNode?: string | null };
  organization: Organization;
  messages: MessageNode[];
  /** Number of earlier messages, which are loaded on demand. */
  earlier?: number;
}

interface LoadedChat extends StoredChat {
  /** The messages as the back end returned them. */
  stored: MessageNode[];
}

/** Number of messages that are loaded when a chat opens. */
const initialMessageCount = 500;

/** Least-recently-used cache of chats, so that returning to one shows it at once. */
const chatCache = new Map<string, LoadedChat>();
const maxCached = 12;

function cacheChat(id: string, loaded: LoadedChat) {
  chatCache.delete(id);
  chatCache.set(id, loaded);
  for (const oldest of chatCache.keys()) {
    if (chatCache.size <= maxCached) break;
    chatCache.delete(oldest);
  }
}

/**
 * Drops the chat from the cache and throws the error. The back end reports the same error for a deleted chat and for a
 * failing workspace, but with the latter, loading the chat's runs would have failed before.
 */
function dropFromCache(id: string, problem: Error): never {
  chatCache.delete(id);
  const isGone = problem.message === "Local database operation failed; data was not reset";
  throw isGone ? new BackendError("Conversation not found") : problem;
}

const hasLoaded = ({ earlier, stored }: LoadedChat, minCount: number) => !earlier || stored.length >= minCount;

/** Loads at least `minCount` messages. If some are cached, requests only the newest ones. */
async function fetchChat(id: string, minCount: number): Promise<StoredChat> {
  const ask = (newest: number): Promise<StoredChat> =>
    workspaceCall("conversation", { id, passOver: true, newest: newest < Infinity ? newest : undefined }).catch(
      (problem) => dropFromCache(id, problem),
    );
  const cached = chatCache.get(id);
  if (!cached || !hasLoaded(cached, minCount)) return ask(minCount);
  // Another import can change any message of an imported chat, or add its pictures.
  if (cached.header.type !== "native") return ask(cached.earlier ? cached.stored.length : Infinity);
  const fresh = await ask(initialMessageCount);
  if (!fresh.earlier) return fresh;
  const place = cached.stored.findIndex((message) => message.id === fresh.messages[0]!.id);
  if (place < 0 || (cached.earlier ?? 0) + place !== fresh.earlier) return ask(minCount);
  return { ...fresh, earlier: cached.earlier, messages: [...cached.stored.slice(0, place), ...fresh.messages] };
}

/** Loads the chat. Its stored organization replaces an earlier local change. */
async function reloadChat(id: string, minCount: number): Promise<LoadedChat> {
  const changed = localChanges.get()[id];
  const loaded = await load(id, minCount);
  localChanges.set((all) => (changed && all[id] === changed ? { ...all, [id]: loaded.organization } : all));
  return loaded;
}

async function load(id: string, minCount: number): Promise<LoadedChat> {
  const { messages: stored, ...chat } = await fetchChat(id, minCount);
  if (stored.some(({ unreadable }) => unreadable)) void refreshWorkspace(); // shows the offer to repair it
  const { type, currentNode } = chat.header;
  const isHere = ({ id, sourceId }: MessageNode) => (sourceId ?? id) === currentNode;
  if (chat.earlier && currentNode && !stored.some(isHere)) return load(id, Infinity);
  // The parent of the first message is not loaded. That message only serves as the parent of the second one.
  const messages = type === "native" ? addParentIds(stored).slice(chat.earlier ? 1 : 0) : closeGaps(stored);
  if (type === "imported") chat.header.currentNode ??= findNewest(messages);
  const loaded = { ...chat, stored, messages };
  cacheChat(id, loaded);
  return loaded;
}

/** Loads a chat before it opens, so that its text field is there at once and no key press is lost. */
export const preloadChat = (id: string) => reloadChat(id, initialMessageCount).catch(() => undefined);

const taskOf = ({ metadata }: MessageNode) => (metadata as { taskId?: string } | null)?.taskId;

/** Returns the messages of the branch to show, its end, and the runs that belong to it. */
function resolveBranch(loaded: LoadedChat | undefined, known: readonly Task[], chosen: string | undefined) {
  const all = loaded?.messages ?? [];
  const said = new Set(all.map(taskOf));
  const first = loaded?.earlier ? parseTimestamp(all[0]!.timestamp) : -Infinity;
  const tasks = known.filter(({ id, createdAt }) => said.has(id) || createdAt > first);
  // A rewritten message is in its place as soon as it is sent, unless its run ended before the message was stored.
  const rewritten = tasks.findLast(
    (task) => task.branch != null && !said.has(task.id) && (!isOver(task) || task.userMessageFor),
  );
  const newest = loaded?.header.type === "native" ? (rewritten?.branch ?? all.at(-1)?.id) : loaded?.header.currentNode;
  const end = chosen ?? newest;
  const branch = readBranch(all, end);
  // The message from which the chat was rewritten is not loaded yet.
  const isIncomplete = !!loaded?.earlier && branch.messages[0] !== all[0];
  const shown = new Set(branch.messages.map(taskOf));
  const runs = tasks.filter(({ id }) => shown.has(id) || !said.has(id));
  const isImported = loaded?.header.type === "imported";
  const read = isImported ? readImported(branch.messages, loaded.header.provider) : undefined;
  return { ...branch, ...read, end, newest, runs, isIncomplete };
}

const statuses = (tasks: readonly { id: string; status: string }[]) =>
  tasks.map(({ id, status }) => id + status).join();

/** Returns a chat with its runs. Use it in a component whose key is the chat's id. */
export function useChat(id: string) {
  const tasks = useWorkspace(({ tasks }) => Object.values(tasks).filter((task) => task.conversationId === id));
  const known = useWorkspace(({ chats }) => chats.has(id));
  const teams = useTeamsOf(id);
  // A search result can be anywhere in the chat, so all messages are loaded.
  const [minCount, setMinCount] = useState(() => (searchWordsFor(id) ? Infinity : initialMessageCount));
  const answer = useAsync(
    () => (known ? reloadChat(id, minCount) : loadRunsOf(id).then(() => undefined)),
    [id, known && statuses(tasks), statuses(teams), minCount],
  );
  const { reload } = answer;
  // The model may have been changed on the phone.
  useEffect(() => listen("quarn:task-progress", ({ status }) => status === "phone-updated" && void reload()), [reload]);
  const before = chatCache.get(id);
  const loaded = answer.value ?? (before && hasLoaded(before, minCount) ? before : undefined);
  const changed = useStore(localChanges, (all) => all[id]);
  const organization = useMemo(() => loaded && { ...loaded.organization, ...changed }, [loaded, changed]);
  const [chosen, choose] = useState<string>();
  const branch = useMemo(() => resolveBranch(loaded, tasks, chosen), [loaded, tasks, chosen]);
  const entries = useMemo(() => buildTimeline(branch.messages, branch.runs), [branch]);
  const loadEarlier = () => loaded?.earlier && setMinCount(branch.isIncomplete ? Infinity : loaded.stored.length * 5);
  const isShort = branch.isIncomplete && branch.messages.length < 100;
  useEffect(() => void (isShort && loadEarlier()), [isShort, loaded]);

  const versions = useMemo(() => {
    const onChoose = (node: MessageNode) => choose(findBranchEnd(loaded?.messages ?? [], node));
    const choices = new Map<string | undefined, VersionChoice>();
    for (const [id, versions] of branch.versions)
      choices.set(branch.moved?.get(id) ?? id, { versions, at: versions.findIndex((one) => one.id === id), onChoose });
    return choices;
  }, [branch, loaded]);
  return {
    header: loaded?.header,
    organization,
    /** Without runs that the app starts for itself. */
    tasks: tasks.filter(isShown),
    hasTeam: teams.some(({ status }) => status === "running"),
    entries,
    versions,
    loadEarlier,
    loadAll: () => setMinCount(Infinity),
    /** Id of the message after which the next one continues, undefined for the end of the chat. */
    branch: loaded?.header.type === "imported" || branch.end !== branch.newest ? (branch.end ?? undefined) : undefined,
    showNewest: () => choose(undefined),
    problem: loaded ? undefined : answer.problem,
    reload: answer.reload,
  };
}
