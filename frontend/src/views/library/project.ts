import { useCallback, useState } from "react";
import { saveRecord, useWorkspace, workspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { writeStored, readStored } from "./navigation";

/** Returns the project that is promoted: the last chosen one, or else the first. */
export function usePromotedProject(): [project: string, choose: (id: string) => void] {
  const projects = useWorkspace(({ projects }) => projects);
  const [chosen, setChosen] = useState(() => readStored("project"));
  const choose = useCallback((id: string) => (writeStored("project", id), setChosen(id)), []);
  return [(projects.find(({ id }) => id === chosen) ?? projects[0])?.id ?? "", choose];
}

/**
 * Returns the project for a new file or channel. If there is none, creates one with the name of the business, so that
 * the user needn't know about projects.
 */
export async function ensureProject(chosen: string): Promise<string> {
  // An earlier call may have created it.
  const known = chosen || workspace.get().projects[0]?.id;
  if (known) return known;
  const business = workspace.get().settings.find(({ id }) => id === "business-profile")?.name;
  const name = typeof business === "string" && business.trim() ? business.trim() : t("My business", "Moje firma");
  const project = { id: crypto.randomUUID(), name };
  await saveRecord("projects", project);
  return project.id;
}
