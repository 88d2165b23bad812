import { useState } from "react";
import { type Channel, takesPosts, useChannels, writesFor } from "../../bridge/channels";
import type { Post } from "../../bridge/posts";
import { useWorkspace } from "../../bridge/workspace";
import { Select } from "../../parts/Menu";
import { projectOption } from "../../parts/options";
import { t } from "../../texts";
import type { Slot } from "./week";

/** Only whoever promotes several projects has to tell them apart. */
function useProject(channels: readonly Channel[]) {
  const [chosen, choose] = useState("");
  const promoted = useWorkspace(({ projects }) =>
    projects.filter(({ id }) => channels.some(({ projectId }) => projectId === id)),
  );
  const project = promoted.find(({ id }) => id === chosen);
  const choice = promoted.length > 1 && (
    <Select
      label={t("Project", "Projekt")}
      value={project?.id ?? ""}
      options={[{ value: "", label: t("All projects", "Všechny projekty") }, ...promoted.map(projectOption)]}
      onChange={choose}
    />
  );
  return { chosen: project?.id, choice, projectId: (project ?? promoted[0])?.id };
}

/** Where the posts go, who writes them, and what is planned. */
export function useView() {
  const all = useChannels();
  const { chosen, choice, projectId } = useProject(all);
  const belongs = (id?: string | null) => !chosen || !id || id === chosen;
  const channels = all.filter((channel) => takesPosts(channel) && belongs(channel.projectId));
  const channelOf = (post: Post) => all.find(({ id }) => id === post.channelId);
  const plan = useWorkspace(
    ({ settings }) => settings.find(({ id }) => id === `promo-rhythm-${projectId}`)?.slots as Slot[] | undefined,
  );
  // Agents write the names as they like, and may plan for a network that isn't connected yet.
  const slots = plan
    ?.map((slot) => ({ ...slot, network: slot.network?.toLowerCase() }))
    .filter(({ network }) => !network || channels.some(({ platform }) => platform === network));
  return {
    channels,
    channelOf,
    isShown: (post: Post) => belongs(channelOf(post)?.projectId || post.projectId),
    choice,
    projectId,
    writer: useWorkspace(({ agents }) => agents.find((agent) => writesFor(agent, channels))),
    slots,
  };
}
