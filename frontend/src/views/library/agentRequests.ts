import { useProjectChannels, useDefaultPromotionAgent } from "../../bridge/channels";
import { joinProject } from "../../bridge/membership";
import { isPromotionAgent, usePromotionAgents } from "../../bridge/promotion";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { prepareMessage } from "../../frame/newMessage";
import { navigate } from "../../frame/route";
import { useProjectJoinNotice } from "../../components/ProjectJoinNotice";
import { formatList, t } from "../../texts";
import { omitLargeFiles } from "../chat/attachments";
import { type LibraryCopy, revisionSources } from "./media";

/** Returns the names by which agents know photos, with the id if several have the same name. */
const namesOf = (chosen: readonly LibraryCopy[], all: readonly LibraryCopy[]) =>
  formatList(
    chosen.map(({ id, name }) => (all.filter((copy) => copy.name === name).length > 1 ? `${name} (${id})` : name)),
  );

export const useIsOpenToAgents = (project: string) =>
  useWorkspace(({ settings }) => settings.find(({ id }) => id === `promotion-media:${project}`)?.enabled !== false);

interface AgentRequests {
  /** The agent that writes posts. If no agent writes for the project yet, `askForPost` opens the page to set that up. */
  writer: Agent;
  askForPost: (copies: readonly LibraryCopy[], all: readonly LibraryCopy[]) => void;
  /** The agent that works with photos, undefined if there is none. */
  agent?: Agent;
  askForPlainBackground: (copy: LibraryCopy, all: readonly LibraryCopy[]) => void;
  askForCleanup: () => void;
}

interface Reviser {
  agent: Agent;
  /** Notice that asking adds the agent to the project. */
  joinNotice?: string;
  ask: () => Promise<void>;
}

/**
 * Returns how to ask an agent to change a photo or video: the one that has made it, else one of its project, else any.
 * Undefined if no agent works on photos or agents may not see them.
 */
export function useReviser(copy: LibraryCopy): Reviser | undefined {
  const agents = usePromotionAgents();
  const isOpen = useIsOpenToAgents(copy.projectId);
  const agent =
    agents.find(({ id }) => id === copy.agentId) ??
    agents.find(({ projects }) => projects?.includes(copy.projectId)) ??
    agents[0];
  const joinNotice = useProjectJoinNotice(agent, copy.projectId);
  if (!agent || !isOpen) return undefined;
  const ask = async () => {
    await joinProject(agent.id, copy.projectId);
    const files = await revisionSources(copy.id, agent.id);
    prepareMessage(
      t("Change {0} from our library: ", "Uprav {0} z naší knihovny: ", copy.name),
      agent.id,
      copy.projectId,
      // The agent finds the larger ones in the library.
      await omitLargeFiles(files.map(({ path }) => path)),
    );
  };
  return { agent, joinNotice, ask };
}

/** Returns what an agent can be asked about the photos of a project, undefined if agents may not see them. */
export function useAgentRequests(project: string): AgentRequests | undefined {
  const promotionAgent = useDefaultPromotionAgent();
  const { channels, writer } = useProjectChannels(project);
  const worksWithPhotos = useWorkspace(({ settings }) => promotionAgent && isPromotionAgent(promotionAgent, settings));
  const isOpen = useIsOpenToAgents(project);
  if (!promotionAgent || !isOpen) return undefined;
  const ask = (text: string, agent = promotionAgent) => prepareMessage(text, agent.id, project);
  return {
    writer: writer ?? promotionAgent,
    askForPost: (copies, all) => {
      if (!writer) return navigate("promotion", channels.length > 0 ? "posts" : "channels");
      ask(
        t("Write a post with {0} from our library.", "Napiš příspěvek, z knihovny použij: {0}", namesOf(copies, all)),
        writer,
      );
    },
    agent: worksWithPhotos ? promotionAgent : undefined,
    askForPlainBackground: (copy, all) =>
      ask(
        t(
          "Give {0} from our library a plain background.",
          "Dej fotce {0} z knihovny čisté pozadí.",
          namesOf([copy], all),
        ),
      ),
    askForCleanup: () =>
      ask(
        t(
          "Look through our library for poor and duplicate photos, and tell me which ones I could remove. Don't delete anything.",
          "Projdi knihovnu a najdi nepovedené a duplicitní fotky. Řekni mi, které bych mohl odebrat. Nic nemaž.",
        ),
      ),
  };
}
