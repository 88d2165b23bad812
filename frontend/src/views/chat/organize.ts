import { Refusal } from "../../bridge/call";
import { allDrafts, dropDrafts, hasWrittenSince } from "../../bridge/drafts";
import type { Conversation, Organization, Task } from "../../bridge/records";
import { chatOf, isAskedByPerson, isOver, isShown } from "../../bridge/runs";
import { createStore } from "../../bridge/store";
import { refreshWorkspace, workspace, workspaceCall } from "../../bridge/workspace";
import { currentPlace, go } from "../../frame/place";
import { notify, report } from "../../parts/Toast";
import { counted, formatNumber, t } from "../../texts";
import { reloadChats } from "./list";
import { unmark } from "./marking";

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    organize: { payload: { id: string; patch: Partial<Organization> }; result: Organization };
    organizeMany: { payload: { patches: Patches }; result: Patches };
    deleteConversations: { payload: { ids: readonly string[] }; result: true };
  }
}

/** Changes by the id of their chat. */
type Patches = Record<string, Partial<Organization>>;

/** What was changed here and may not have reached every part of the page yet. */
export const organized = createStore<Patches>({});

export async function organize(id: string, patch: Partial<Organization>): Promise<void> {
  const organization = await workspaceCall("organize", { id, patch });
  organized.set((all) => ({ ...all, [id]: organization }));
  await reloadChats();
}

async function changeMany(patches: Patches): Promise<Patches> {
  const undoing = await workspaceCall("organizeMany", { patches });
  const changed = Object.keys(undoing).map((id) => [id, { ...organized.get()[id], ...patches[id] }]);
  organized.set((all) => ({ ...all, ...Object.fromEntries(changed) }));
  await reloadChats();
  return undoing;
}

/** Changes them all or none, says how many that were, and offers one way back for all. */
export async function organizeMany(
  ids: readonly string[],
  patch: Partial<Organization>,
  done: (count: number) => string,
): Promise<void> {
  const undoing = await changeMany(Object.fromEntries(ids.map((id) => [id, patch])));
  notify(done(Object.keys(undoing).length), {
    label: t("Undo", "Vrátit zpět"),
    run: () => changeMany(undoing),
  });
}

export async function archive({ id, organization }: Pick<Conversation, "id" | "organization">): Promise<void> {
  const archived = !organization.archived;
  await organize(id, { archived });
  notify(archived ? t("Chat archived", "Chat archivován") : t("Chat is back in the list", "Chat je zpět v seznamu"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => organize(id, { archived: !archived }),
  });
}

/** Chats that are about to be deleted. They go for good only when the way back has closed. */
export const leaving = createStore<readonly string[]>([]);

const stay = (ids: readonly string[]) => leaving.set((all) => all.filter((one) => !ids.includes(one)));

/** Whoever writes into one of them takes it back, on the phone as well. Returns what ends it. */
function keepWritten(going: Set<string>): () => void {
  const { tasks: before } = workspace.get();
  const since = Math.floor(Date.now() / 1000); // a chat that is looked at brings its older runs
  const isNew = (task: Task) =>
    task.createdAt >= since && !(task.id in before) && isShown(task) && isAskedByPerson(task);
  return workspace.subscribe(() => {
    for (const task of Object.values(workspace.get().tasks))
      if (isNew(task) && going.delete(chatOf(task))) stay([chatOf(task)]);
  });
}

const goFrom = (ids: readonly string[]) => ids.includes(currentPlace().rest[0]!) && go("chat");

/** Those in which the person has begun to write since stay. */
async function carryOut(going: readonly string[], before: Record<string, unknown>) {
  const ids = going.filter((id) => !hasWrittenSince(before, id));
  if (ids.length > 0) {
    try {
      await workspaceCall("deleteConversations", { ids });
      dropDrafts(ids);
      goFrom(ids);
    } catch (problem) {
      report(problem);
    }
    await Promise.all([reloadChats(), refreshWorkspace()]).catch(report);
  }
  stay(going);
}

/** The program has to be done with them also when the window is closed at once. */
const mostAtOnce = 1000;

/** One in which somebody is at work stays. */
export function deleteChats(chosen: readonly string[]) {
  const busy = new Set(
    Object.values(workspace.get().tasks)
      .filter((task) => !isOver(task))
      .map(chatOf),
  );
  const ids = chosen.filter((id) => !busy.has(id));
  if (ids.length === 0) return report(new Refusal("Stop or decide this chat's running work before deleting it"));
  if (ids.length > mostAtOnce)
    return report(
      t("Up to {0} chats can be deleted at once.", "Najednou lze smazat nejvýš {0} chatů.", formatNumber(mostAtOnce)),
    );
  leaving.set((all) => [...all, ...ids]);
  const going = new Set(ids);
  const end = keepWritten(going);
  unmark(ids);
  goFrom(ids);
  const drafts = allDrafts();
  notify(
    ids.length === 1
      ? t("Chat deleted", "Chat smazán")
      : counted(
          ids.length,
          ["{0} chat deleted", "{0} chats deleted"],
          ["{0} chat smazán", "{0} chaty smazány", "{0} chatů smazáno"],
        ),
    {
      label: t("Undo", "Vrátit zpět"),
      run: () => (end(), stay(ids)),
      otherwise: () => (end(), carryOut([...going], drafts)),
    },
  );
}
