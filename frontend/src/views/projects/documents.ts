import { useMemo } from "react";
import { createStore, useStore } from "../../bridge/store";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { fileName } from "../../parts/FileChip";
import { notify, report } from "../../parts/Toast";
import { t } from "../../texts";
import { explain } from "../../texts/problems";

/** A document whose passages agents quote. */
export interface Document {
  id: string;
  title: string | null;
  projectId: string | null;
  bytes: number | null;
  passages: number;
  addedAt: number | null;
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    documents: { payload: object; result: Document[] };
    addDocument: { payload: { path: string; projectId: string }; result: Document };
    moveDocument: { payload: { id: string; projectId: string }; result: Document };
    deleteDocument: { payload: { id: string }; result: true };
    documentPreview: { payload: { id: string }; result: { text: string; passages: number } };
  }
}

/** Whether the text of such a file can be read for agents. */
export const isDocument = (name: string) => /\.(pdf|docx|txt|md|markdown|csv|json|html?)$/i.test(name);

/** What has no project, or one that is gone, is everybody's: its place in the list has this id. */
export const everybody = "all";

/** What belonged to a removed project is listed with what serves all, though agents don't get it. */
export const ownerIsGone = () =>
  t("Its project is gone: agents don't use it", "Projekt už neexistuje: agenti to nepoužívají");

const changes = createStore(0);
export const documentsChanged = () => changes.set((count) => count + 1);

/** What agents know in a project: `own` belongs to it alone, or to all when there is no project. */
export interface Known {
  own: readonly Document[];
  shared: readonly Document[];
}

export function useDocuments(project: string) {
  const projects = useWorkspace(({ projects }) => projects);
  const { value, problem, reload } = useAnswer(() => workspaceCall("documents", {}), [useStore(changes)]);
  const known = useMemo<Known | undefined>(() => {
    const belongs = ({ projectId }: Document) =>
      project ? projectId === project : !projects.some(({ id }) => id === projectId);
    return value && { own: value.filter(belongs), shared: project ? value.filter((one) => !one.projectId) : [] };
  }, [value, projects, project]);
  return { known, problem, reload };
}

async function forget(documents: readonly Document[]) {
  for (const { id } of documents) await workspaceCall("deleteDocument", { id });
  documentsChanged();
}

/**
 * Reads the files one after the other, which takes a while when they are long. Those of the same name that are there
 * already may be older versions: the person can let them go.
 */
export async function letAgentsKnow(projectId: string, paths: readonly string[]): Promise<void> {
  const known: string[] = [];
  const before = await workspaceCall("documents", {});
  const older: Document[] = [];
  for (const path of paths) {
    try {
      const added = await workspaceCall("addDocument", { path, projectId });
      older.push(...before.filter((one) => one.title === added.title && one.projectId === added.projectId));
      known.push(fileName(path));
    } catch (problem) {
      report(t("{0}: {1}", "{0}: {1}", fileName(path), explain(problem)));
    }
  }
  documentsChanged();
  const names = known.slice(0, 3).join(", ") + (known.length > 3 ? "…" : "");
  if (!names) return;
  const replace = { label: t("Replace the earlier version", "Nahradit dřívější verzi"), run: () => forget(older) };
  notify(t("Agents know {0} now", "Agenti teď znají {0}", names), older.length > 0 ? replace : undefined);
}
