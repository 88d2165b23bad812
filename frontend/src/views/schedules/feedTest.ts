import { call } from "../../bridge/call";

declare module "../../bridge/commands" {
  interface Results {
    news_action: FeedTestResult[];
  }
}

/** Current content of a news source. */
export interface FeedTestResult {
  address: string;
  name?: string;
  stories?: number;
  newest?: number;
  headline?: string;
  problem?: string;
}

export const testFeeds = (feeds: string[]) => call("news_action", { action: "look", payload: { feeds } });
