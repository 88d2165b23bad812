import { call } from "../bridge/call";
import { go } from "./place";

declare module "../bridge/commands" {
  interface Results {
    notification_target: { conversationId?: string | null; screen?: string; tab?: string } | null;
  }
}

/** Whoever comes back because of a notification finds what it spoke of. Returns what ends it. */
export function followNotifications(): () => void {
  const look = async () => {
    const target = await call("notification_target").catch(() => null);
    if (target?.conversationId) go("chat", target.conversationId);
    else if (target?.screen) go(target.screen, ...(target.tab ? [target.tab] : []));
  };
  window.addEventListener("focus", look);
  return () => window.removeEventListener("focus", look);
}
