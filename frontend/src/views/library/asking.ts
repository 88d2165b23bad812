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

/** What agents know photos by: their names, with the id where several have the same one. */
const namesOf = (chosen: readonly Copy[], all: readonly Copy[]) =>
  formatList(
    chosen.map(({ id, name }) => (all.filter((copy) => copy.name === name).length > 1 ? `${name} (${id})` : name)),
  );

export const useIsOpenToAgents = (project: string) =>
  useWorkspace(({ settings }) => settings.find(({ id }) => id === `promotion-media:${project}`)?.enabled !== false);

interface Asking {
  /** Who writes a post. While none could go out anywhere, being asked leads to what is missing for that. */
  writer: Agent;
  forPost: (copies: readonly Copy[], all: readonly Copy[]) => void;
  /** Who works with photos; missing where nobody does. */
  agent?: Agent;
  forPlainBackground: (copy: Copy, all: readonly Copy[]) => void;
  forCheck: () => void;
}

interface Reviser {
  agent: Agent;
  /** What else comes of asking. */
  joining?: string;
  ask: () => Promise<void>;
}

/**
 * Asks an agent to change a photo or video: whoever has made it, else one of its project. Missing where nobody works on
 * them.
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
      // The agent has the others in the library, too.
      await thatFit(files.map(({ path }) => path)),
    );
  };
  return { agent, joining, ask };
}

/** What an agent can be asked about the photos of a project; nothing where it may not see them. */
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
