import { useMemo, useState } from "react";
import type { Conversation, Organization, Task } from "../../bridge/records";
import { useStore } from "../../bridge/store";
import { useAnswer } from "../../bridge/useAnswer";
import { loadRunsOf, useWorkspace, workspaceCall } from "../../bridge/workspace";
import type { VersionChoice } from "./Versions";
import { type Node, endOf, readBranch } from "./branches";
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

async function load(id: string): Promise<Loaded> {
  const loaded: Loaded = await workspaceCall("conversation", { id });
  remember(id, loaded);
  return loaded;
}

const statuses = (tasks: readonly Task[]) => tasks.map(({ id, status }) => id + status).join();

/** One conversation with its runs. Use it in a component whose key is the chat's id. */
export function useChat(id: string) {
  const tasks = useWorkspace(({ tasks }) => Object.values(tasks).filter((task) => task.conversationId === id));
  const known = useWorkspace(({ chats }) => chats.has(id));
  const answer = useAnswer(
    () => (known ? load(id) : loadRunsOf(id).then(() => undefined)),
    [id, known && statuses(tasks)],
  );
  const loaded = answer.value ?? recent.get(id);
  const changed = useStore(organized, (all) => all[id]);
  const [end, setEnd] = useState<string>();
  const current = end ?? loaded?.header.currentNode;
  const branch = useMemo(() => readBranch(loaded?.messages ?? [], current), [loaded, current]);
  const entries = useMemo(() => buildTimeline(branch.messages, tasks), [branch, tasks]);

  const versions = useMemo(() => {
    const onChoose = (node: Node) => setEnd(endOf(loaded?.messages ?? [], node));
    const choices = new Map<string | undefined, VersionChoice>();
    for (const [id, versions] of branch.versions)
      choices.set(id, { versions, at: versions.findIndex((one) => one.id === id), onChoose });
    return choices;
  }, [branch, loaded]);
  return {
    header: loaded?.header,
    organization: changed ?? loaded?.organization,
    tasks,
    entries,
    versions,
    branch: loaded?.header.type === "imported" ? (current ?? undefined) : undefined,
    problem: loaded ? undefined : answer.problem,
    reload: answer.reload,
  };
}
