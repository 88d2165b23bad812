import { call } from "../bridge/call";
import { navigate } from "./route";

declare module "../bridge/commands" {
  interface Results {
    notification_target: { conversationId?: string | null; screen?: string; tab?: string } | null;
  }
}

/**
 * Opens what a notification is about when the user returns to the window because of it. Returns a function that stops
 * this.
 */
export function openNotificationTargets(): () => void {
  const openTarget = async () => {
    const target = await call("notification_target").catch(() => null);
    if (target?.conversationId) navigate("chat", target.conversationId);
    else if (target?.screen) navigate(target.screen, ...(target.tab ? [target.tab] : []));
  };
  window.addEventListener("focus", openTarget);
  return () => window.removeEventListener("focus", openTarget);
}
