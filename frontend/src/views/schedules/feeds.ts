import { call } from "../../bridge/call";

declare module "../../bridge/commands" {
  interface Results {
    news_action: FeedLook[];
  }
}

/** Current content of a news source. */
export interface FeedLook {
  address: string;
  name?: string;
  stories?: number;
  newest?: number;
  headline?: string;
  problem?: string;
}

export const lookAtFeeds = (feeds: string[]) => call("news_action", { action: "look", payload: { feeds } });
