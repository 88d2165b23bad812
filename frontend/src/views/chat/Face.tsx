import { MessageCircle } from "lucide-react";
import type { Agent } from "../../bridge/records";
import { Avatar } from "../../components/Avatar";
import css from "./chat.module.css";

/** The avatar of the agent that answers in a chat, or an icon if there is no agent. */
export function Face({ agent, size, working }: { agent: Agent | undefined; size: number; working?: boolean }) {
  if (agent) return <Avatar face={agent.avatar} size={size} working={working} />;
  return (
    <span className={css.face} data-working={working || undefined} style={{ width: size, height: size }} aria-hidden>
      <MessageCircle />
    </span>
  );
}
