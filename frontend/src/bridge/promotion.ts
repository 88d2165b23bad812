import type { Agent, Setting } from "./records";
import { useWorkspace } from "./workspace";

const mailPlatforms = ["email", "gmail", "outlook"];

/** Whether an agent works on posts, photos and videos. */
export const isPromotionAgent = ({ promotionKit, publishChannels = [] }: Agent, settings: Setting[]) =>
  promotionKit ??
  publishChannels.some((id) => {
    const platform = settings.find((row) => row.id === id)?.platform;
    return !mailPlatforms.some((one) => one === platform);
  });

export const usePromotionAgents = () =>
  useWorkspace(({ agents, settings }) => agents.filter((agent) => isPromotionAgent(agent, settings)));
