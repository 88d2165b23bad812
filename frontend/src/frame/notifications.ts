import { call } from "../bridge/call";
import { go } from "./place";

declare module "../bridge/commands" {
  interface Results {
    notification_target: { conversationId?: string | null; screen?: string; tab?: string } | null;
  }
}

/**
 * Opens what a notification is about when the user returns to the window because of it. Returns a function that stops
 * this.
 */
export function followNotifications(): () => void {
  const look = async () => {
    const target = await call("notification_target").catch(() => null);
    if (target?.conversationId) go("chat", target.conversationId);
    else if (target?.screen) go(target.screen, ...(target.tab ? [target.tab] : []));
  };
  window.addEventListener("focus", look);
  return () => window.removeEventListener("focus", look);
}
