import type { Agent, Setting } from "./records";
import { useWorkspace } from "./workspace";

const mailboxes = ["email", "gmail", "outlook"];

/** Whether an agent works on posts, photos and videos. */
export const doesPromotion = ({ promotionKit, publishChannels = [] }: Agent, settings: Setting[]) =>
  promotionKit ??
  publishChannels.some((id) => {
    const platform = settings.find((row) => row.id === id)?.platform;
    return !mailboxes.some((mailbox) => mailbox === platform);
  });

export const usePromotionAgents = () =>
  useWorkspace(({ agents, settings }) => agents.filter((agent) => doesPromotion(agent, settings)));
