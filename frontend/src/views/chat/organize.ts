import { BackendError } from "../../bridge/call";
import { allDrafts, dropDrafts, hasWrittenSince } from "../../bridge/drafts";
import type { Conversation, Organization, Task } from "../../bridge/records";
import { chatOf, isRequestedByUser, isOver, isShown } from "../../bridge/runs";
import { createStore } from "../../bridge/store";
import { refreshWorkspace, workspace, workspaceCall } from "../../bridge/workspace";
import { currentRoute, navigate } from "../../frame/route";
import { notify, report } from "../../components/Toast";
import { counted, formatNumber, t } from "../../texts";
import { reloadChats } from "./list";
import { deselect } from "./selection";

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    organize: { payload: { id: string; patch: Partial<Organization> }; result: Organization };
    organizeMany: { payload: { patches: Patches }; result: Patches };
    deleteConversations: { payload: { ids: readonly string[] }; result: true };
  }
}

/** Changes by chat id. */
type Patches = Record<string, Partial<Organization>>;

/** Changes made here that may not have reached every part of the page yet. */
export const localChanges = createStore<Patches>({});

export async function organize(id: string, patch: Partial<Organization>): Promise<void> {
  const organization = await workspaceCall("organize", { id, patch });
  localChanges.set((all) => ({ ...all, [id]: organization }));
  await reloadChats();
}

async function changeMany(patches: Patches): Promise<Patches> {
  const undoPatches = await workspaceCall("organizeMany", { patches });
  const changed = Object.keys(undoPatches).map((id) => [id, { ...localChanges.get()[id], ...patches[id] }]);
  localChanges.set((all) => ({ ...all, ...Object.fromEntries(changed) }));
  await reloadChats();
  return undoPatches;
}

/** Changes all of the chats or none, shows how many were changed, and offers to undo everything at once. */
export async function organizeMany(
  ids: readonly string[],
  patch: Partial<Organization>,
  done: (count: number) => string,
): Promise<void> {
  const undoPatches = await changeMany(Object.fromEntries(ids.map((id) => [id, patch])));
  notify(done(Object.keys(undoPatches).length), {
    label: t("Undo", "Vrátit zpět"),
    run: () => changeMany(undoPatches),
  });
}

export async function toggleArchived({ id, organization }: Pick<Conversation, "id" | "organization">): Promise<void> {
  const archived = !organization.archived;
  await organize(id, { archived });
  notify(archived ? t("Chat archived", "Chat archivován") : t("Chat is back in the list", "Chat je zpět v seznamu"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => organize(id, { archived: !archived }),
  });
}

/** Chats that are about to be deleted. They are deleted when this can no longer be undone. */
export const chatsBeingDeleted = createStore<readonly string[]>([]);

const cancelDeletion = (ids: readonly string[]) =>
  chatsBeingDeleted.set((all) => all.filter((one) => !ids.includes(one)));

/** Keeps a chat if the user writes in it before it is deleted, even on the phone. Returns a function to stop this. */
function cancelDeletionOfUsedChats(pending: Set<string>): () => void {
  const { tasks: before } = workspace.get();
  const since = Math.floor(Date.now() / 1000); // ignores older runs, which are loaded when a chat is opened
  const isNew = (task: Task) =>
    task.createdAt >= since && !(task.id in before) && isShown(task) && isRequestedByUser(task);
  return workspace.subscribe(() => {
    for (const task of Object.values(workspace.get().tasks))
      if (isNew(task) && pending.delete(chatOf(task))) cancelDeletion([chatOf(task)]);
  });
}

const leaveDeletedChats = (ids: readonly string[]) => ids.includes(currentRoute().rest[0]!) && navigate("chat");

/** Deletes the chats, except those in which the user has begun to write since. */
async function deleteNow(pending: readonly string[], before: Record<string, unknown>) {
  const ids = pending.filter((id) => !hasWrittenSince(before, id));
  if (ids.length > 0) {
    const restoreDrafts = dropDrafts(ids); // at once, since a window that closes doesn't wait for the answer
    try {
      await workspaceCall("deleteConversations", { ids });
      leaveDeletedChats(ids);
    } catch (problem) {
      restoreDrafts();
      report(problem);
    }
    await Promise.all([reloadChats(), refreshWorkspace()]).catch(report);
  }
  cancelDeletion(pending);
}

/** Maximum number of chats to delete at once. The back end must finish even if the window is closed immediately. */
const maxAtOnce = 1000;

/** Deletes the chats, except those with unfinished runs. */
export function deleteChats(chosen: readonly string[]) {
  const busy = new Set(
    Object.values(workspace.get().tasks)
      .filter((task) => !isOver(task))
      .map(chatOf),
  );
  const ids = chosen.filter((id) => !busy.has(id));
  if (ids.length === 0) return report(new BackendError("Stop or decide this chat's running work before deleting it"));
  if (ids.length > maxAtOnce)
    return report(
      t("Up to {0} chats can be deleted at once.", "Najednou lze smazat nejvýš {0} chatů.", formatNumber(maxAtOnce)),
    );
  chatsBeingDeleted.set((all) => [...all, ...ids]);
  const pending = new Set(ids);
  const stopWatching = cancelDeletionOfUsedChats(pending);
  deselect(ids);
  leaveDeletedChats(ids);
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
      run: () => (stopWatching(), cancelDeletion(ids)),
      onExpire: () => (stopWatching(), deleteNow([...pending], drafts)),
    },
  );
}
