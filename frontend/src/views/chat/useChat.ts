import { useMemo, useState } from "react";
import { Refusal } from "../../bridge/call";
import type { Conversation, Organization, Task } from "../../bridge/records";
import { isOver, isShown } from "../../bridge/runs";
import { useStore } from "../../bridge/store";
import { useAnswer } from "../../bridge/useAnswer";
import { loadRunsOf, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { useTeamsOf } from "../team/team";
import type { VersionChoice } from "./Versions";
import { type Node, closeGaps, endOf, inLine, readBranch } from "./branches";
import { newestOf, readImported } from "./imported";
import { organized } from "./organize";
import { buildTimeline } from "./timeline";

interface Loaded {
  header: Conversation & { currentNode?: string | null };
  organization: Organization;
  messages: Node[];
}

/** Chats looked at lately, so that going back to one shows it at once. */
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
 * The back end says the same of a chat that is gone and of a workspace that fails. But what fails lets nobody read the
 * chat's runs either, and that came first.
 */
function forget(id: string, problem: Error): never {
  recent.delete(id);
  const isGone = problem.message === "Local database operation failed; data was not reset";
  throw isGone ? new Refusal("Conversation not found") : problem;
}

async function load(id: string): Promise<Loaded> {
  const loaded: Loaded = await workspaceCall("conversation", { id, passOver: true }).catch((problem) =>
    forget(id, problem),
  );
  loaded.messages = loaded.header.type === "native" ? inLine(loaded.messages) : closeGaps(loaded.messages);
  if (loaded.header.type === "imported") loaded.header.currentNode ??= newestOf(loaded.messages);
  remember(id, loaded);
  return loaded;
}

const taskOf = ({ metadata }: Node) => (metadata as { taskId?: string } | null)?.taskId;

/** Where the chat ends that is shown, and the runs that belong to what is left out. */
function readWay(loaded: Loaded | undefined, tasks: readonly Task[], chosen: string | undefined) {
  const all = loaded?.messages ?? [];
  const said = new Set(all.map(taskOf));
  // What is written anew stands at its place from the moment it is sent, unless it came to nothing.
  const anew = tasks.findLast(
    (task) => task.branch != null && !said.has(task.id) && (!isOver(task) || task.userMessageFor),
  );
  const newest = loaded?.header.type === "native" ? (anew?.branch ?? all.at(-1)?.id) : loaded?.header.currentNode;
  const end = chosen ?? newest;
  const branch = readBranch(all, end);
  const shown = new Set(branch.messages.map(taskOf));
  const runs = tasks.filter(({ id }) => shown.has(id) || !said.has(id));
  const isImported = loaded?.header.type === "imported";
  const read = isImported ? readImported(branch.messages, loaded.header.provider) : undefined;
  return { ...branch, ...read, end, newest, runs };
}

const statuses = (tasks: readonly { id: string; status: string }[]) =>
  tasks.map(({ id, status }) => id + status).join();

/** One conversation with its runs. Use it in a component whose key is the chat's id. */
export function useChat(id: string) {
  const tasks = useWorkspace(({ tasks }) => Object.values(tasks).filter((task) => task.conversationId === id));
  const known = useWorkspace(({ chats }) => chats.has(id));
  const teams = useTeamsOf(id);
  const answer = useAnswer(
    () => (known ? load(id) : loadRunsOf(id).then(() => undefined)),
    [id, known && statuses(tasks), statuses(teams)],
  );
  const loaded = answer.value ?? recent.get(id);
  const changed = useStore(organized, (all) => all[id]);
  const organization = useMemo(() => loaded && { ...loaded.organization, ...changed }, [loaded, changed]);
  const [chosen, choose] = useState<string>();
  const way = useMemo(() => readWay(loaded, tasks, chosen), [loaded, tasks, chosen]);
  const entries = useMemo(() => buildTimeline(way.messages, way.runs), [way]);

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
    /** Without what the app does for itself. */
    tasks: tasks.filter(isShown),
    hasTeam: teams.some(({ status }) => status === "running"),
    entries,
    versions,
    /** Where a message goes on, when that is not the end of the chat. */
    branch: loaded?.header.type === "imported" || way.end !== way.newest ? (way.end ?? undefined) : undefined,
    showNewest: () => choose(undefined),
    problem: loaded ? undefined : answer.problem,
    reload: answer.reload,
  };
}
