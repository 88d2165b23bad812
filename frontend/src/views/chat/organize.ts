import { Refusal } from "../../bridge/call";
import type { Conversation, Organization } from "../../bridge/records";
import { isOver } from "../../bridge/runs";
import { createStore } from "../../bridge/store";
import { refreshWorkspace, workspace, workspaceCall } from "../../bridge/workspace";
import { currentPlace, go } from "../../frame/place";
import { notify, report } from "../../parts/Toast";
import { t } from "../../texts";
import { reloadChats } from "./list";

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    organize: { payload: { id: string; patch: Partial<Organization> }; result: Organization };
    deleteConversation: { payload: { id: string }; result: true };
  }
}

/** What was changed here and may not have reached every part of the page yet. */
export const organized = createStore<Record<string, Organization>>({});

export async function organize(id: string, patch: Partial<Organization>): Promise<void> {
  const organization = await workspaceCall("organize", { id, patch });
  organized.set((all) => ({ ...all, [id]: organization }));
  await reloadChats();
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

const stay = (id: string) => leaving.set((all) => all.filter((one) => one !== id));

async function carryOut(id: string) {
  try {
    await workspaceCall("deleteConversation", { id });
    await Promise.all([reloadChats(), refreshWorkspace()]);
  } catch (problem) {
    report(problem);
  }
  stay(id);
}

export function deleteChat(id: string) {
  const busy = Object.values(workspace.get().tasks).some((task) => task.conversationId === id && !isOver(task));
  if (busy) return report(new Refusal("Stop or decide this chat's running work before deleting it"));
  leaving.set((all) => [...all, id]);
  if (currentPlace().rest[0] === id) go("chat");
  notify(t("Chat deleted", "Chat smazán"), {
    label: t("Undo", "Vrátit zpět"),
    run: () => stay(id),
    otherwise: () => carryOut(id),
  });
}

// Closing the window is the end of every notice.
window.addEventListener("beforeunload", () => leaving.get().forEach((id) => void carryOut(id)));
