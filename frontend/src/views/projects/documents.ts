import { useMemo } from "react";
import { createStore, useStore } from "../../bridge/store";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { fileName } from "../../components/FileChip";
import { notify, report } from "../../components/Toast";
import { t } from "../../texts";
import { explain } from "../../texts/problems";

/** A document that agents search and quote. */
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

/** Whether the file can be added as a document. The back end's extract_document_text() accepts the same types. */
export const isDocument = (name: string) => /\.(pdf|docx|txt|md|markdown|csv|json|html?)$/i.test(name);

/** Id in routes for everything without a project, or whose project is deleted. */
export const noProject = "all";

/** Notice on documents of a deleted project: they are listed with the common ones, but agents don't get them. */
export const deletedProjectNote = () =>
  t("Its project is gone: agents don't use it", "Projekt už neexistuje: agenti to nepoužívají");

const changes = createStore(0);
export const reloadDocuments = () => changes.set((count) => count + 1);

/** The documents that agents know in a project. `own` belong to it alone. Without a project, they belong to all. */
export interface KnownDocuments {
  own: readonly Document[];
  shared: readonly Document[];
}

export function useDocuments(project: string) {
  const projects = useWorkspace(({ projects }) => projects);
  const { value, problem, reload } = useAsync(() => workspaceCall("documents", {}), [useStore(changes)]);
  const known = useMemo<KnownDocuments | undefined>(() => {
    const isInProject = ({ projectId }: Document) =>
      project ? projectId === project : !projects.some(({ id }) => id === projectId);
    return value && { own: value.filter(isInProject), shared: project ? value.filter((one) => !one.projectId) : [] };
  }, [value, projects, project]);
  return { known, problem, reload };
}

async function deleteDocuments(documents: readonly Document[]) {
  for (const { id } of documents) await workspaceCall("deleteDocument", { id });
  reloadDocuments();
}

/**
 * Adds the files as documents, one after the other, which takes a while if they are long. Existing documents of the
 * same name may be older versions, so the user is offered to remove them.
 */
export async function addDocuments(projectId: string, paths: readonly string[]): Promise<void> {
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
  reloadDocuments();
  const names = known.slice(0, 3).join(", ") + (known.length > 3 ? "…" : "");
  if (!names) return;
  const replace = {
    label: t("Replace the earlier version", "Nahradit dřívější verzi"),
    run: () => deleteDocuments(older),
  };
  notify(t("Agents know {0} now", "Agenti teď znají {0}", names), older.length > 0 ? replace : undefined);
}
