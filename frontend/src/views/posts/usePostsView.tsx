import { useState } from "react";
import { type Channel, acceptsPosts, useChannels, writesFor } from "../../bridge/channels";
import type { Post } from "../../bridge/posts";
import type { Setting } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Select } from "../../components/Menu";
import { projectOption } from "../../components/options";
import { t } from "../../texts";
import type { Slot } from "./week";

/** Returns the chosen project and a control for choosing one, which is only needed if several are promoted. */
function useProjectChoice(channels: readonly Channel[]) {
  const [chosen, choose] = useState("");
  const promoted = useWorkspace(({ projects }) =>
    projects.filter(({ id }) => channels.some(({ projectId }) => projectId === id)),
  );
  const project = promoted.find(({ id }) => id === chosen);
  const projectSelect = promoted.length > 1 && (
    <Select
      label={t("Project", "Projekt")}
      value={project?.id ?? ""}
      options={[{ value: "", label: t("All projects", "Všechny projekty") }, ...promoted.map(projectOption)]}
      onChange={choose}
    />
  );
  return { chosen: project?.id, projectSelect, promoted: project ? [project.id] : promoted.map(({ id }) => id) };
}

/** Returns the channels, the agent that writes for them, and the weekly plan. */
export function usePostsView() {
  const all = useChannels();
  const { chosen, projectSelect, promoted } = useProjectChoice(all);
  const isInProject = (id?: string | null) => !chosen || !id || id === chosen;
  const channels = all.filter((channel) => acceptsPosts(channel) && isInProject(channel.projectId));
  const channelOf = (post: Post) => all.find(({ id }) => id === post.channelId);
  const projects = useWorkspace(({ projects }) => projects);
  const planOf = (settings: readonly Setting[], project: string) =>
    settings.find(({ id }) => id === `promo-rhythm-${project}`)?.slots as Slot[] | undefined;
  // Many channels belong to no project, so the plans of all projects count.
  const projectIds = chosen ? promoted : [...promoted, ...projects.map(({ id }) => id)];
  const projectId = useWorkspace(({ settings }) => projectIds.find((id) => planOf(settings, id)) ?? projectIds[0]);
  const plan = useWorkspace(({ settings }) => planOf(settings, projectId ?? ""));
  // Agents capitalize the names of networks as they like.
  const slots = plan?.map((slot) => ({ ...slot, network: slot.network?.toLowerCase() }));
  return {
    channels,
    channelOf,
    isShown: (post: Post) => isInProject(channelOf(post)?.projectId || post.projectId),
    projectSelect,
    projectId,
    writer: useWorkspace(({ agents }) => agents.find((agent) => writesFor(agent, channels))),
    slots,
  };
}
