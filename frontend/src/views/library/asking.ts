import { useProjectChannels, usePromoter } from "../../bridge/channels";
import { joinProject } from "../../bridge/membership";
import { doesPromotion, usePromotionAgents } from "../../bridge/promotion";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { beginMessage } from "../../frame/newMessage";
import { go } from "../../frame/place";
import { useJoining } from "../../parts/Joining";
import { formatList, t } from "../../texts";
import { thatFit } from "../chat/files";
import { type Copy, revisionSources } from "./media";

/** Returns the names by which agents know photos, with the id if several have the same name. */
const namesOf = (chosen: readonly Copy[], all: readonly Copy[]) =>
  formatList(
    chosen.map(({ id, name }) => (all.filter((copy) => copy.name === name).length > 1 ? `${name} (${id})` : name)),
  );

export const useIsOpenToAgents = (project: string) =>
  useWorkspace(({ settings }) => settings.find(({ id }) => id === `promotion-media:${project}`)?.enabled !== false);

interface Asking {
  /** The agent that writes posts. If no agent writes for the project yet, `forPost` opens the page to set that up. */
  writer: Agent;
  forPost: (copies: readonly Copy[], all: readonly Copy[]) => void;
  /** The agent that works with photos, undefined if there is none. */
  agent?: Agent;
  forPlainBackground: (copy: Copy, all: readonly Copy[]) => void;
  forCheck: () => void;
}

interface Reviser {
  agent: Agent;
  /** Notice that asking adds the agent to the project. */
  joining?: string;
  ask: () => Promise<void>;
}

/**
 * Returns how to ask an agent to change a photo or video: the one that has made it, else one of its project, else any.
 * Undefined if no agent works on photos or agents may not see them.
 */
export function useReviser(copy: Copy): Reviser | undefined {
  const agents = usePromotionAgents();
  const isOpen = useIsOpenToAgents(copy.projectId);
  const agent =
    agents.find(({ id }) => id === copy.agentId) ??
    agents.find(({ projects }) => projects?.includes(copy.projectId)) ??
    agents[0];
  const joining = useJoining(agent, copy.projectId);
  if (!agent || !isOpen) return undefined;
  const ask = async () => {
    await joinProject(agent.id, copy.projectId);
    const files = await revisionSources(copy.id, agent.id);
    beginMessage(
      t("Change {0} from our library: ", "Uprav {0} z naší knihovny: ", copy.name),
      agent.id,
      copy.projectId,
      // The agent finds the larger ones in the library.
      await thatFit(files.map(({ path }) => path)),
    );
  };
  return { agent, joining, ask };
}

/** Returns what an agent can be asked about the photos of a project, undefined if agents may not see them. */
export function useAsking(project: string): Asking | undefined {
  const promoter = usePromoter();
  const { channels, writer } = useProjectChannels(project);
  const worksWithPhotos = useWorkspace(({ settings }) => promoter && doesPromotion(promoter, settings));
  const isOpen = useIsOpenToAgents(project);
  if (!promoter || !isOpen) return undefined;
  const ask = (text: string, agent = promoter) => beginMessage(text, agent.id, project);
  return {
    writer: writer ?? promoter,
    forPost: (copies, all) => {
      if (!writer) return go("promotion", channels.length > 0 ? "posts" : "channels");
      ask(
        t("Write a post with {0} from our library.", "Napiš příspěvek, z knihovny použij: {0}", namesOf(copies, all)),
        writer,
      );
    },
    agent: worksWithPhotos ? promoter : undefined,
    forPlainBackground: (copy, all) =>
      ask(
        t(
          "Give {0} from our library a plain background.",
          "Dej fotce {0} z knihovny čisté pozadí.",
          namesOf([copy], all),
        ),
      ),
    forCheck: () =>
      ask(
        t(
          "Look through our library for poor and duplicate photos, and tell me which ones I could remove. Don't delete anything.",
          "Projdi knihovnu a najdi nepovedené a duplicitní fotky. Řekni mi, které bych mohl odebrat. Nic nemaž.",
        ),
      ),
  };
}
