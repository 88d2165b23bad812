import { useEffect, useState } from "react";
import type { ActivityEntry, Attempt, TaskStatus } from "../../bridge/records";
import { t } from "../../texts";
import { keepAsking } from "./asking";
import type { RunApproval } from "./home";

export interface Message {
  role: string;
  text: string;
  timestamp: number;
  docs: string[];
  images: string[];
  /** What other accounts had said of it before this one went on. */
  attempts?: Attempt[];
  /** A sentence of the back end within the text. */
  failure?: string;
  /** It is no whole answer: how the work on that ended, and why it failed. */
  ended?: TaskStatus;
  failed?: string | null;
}

export interface ChatState {
  conversationId: string | null;
  title?: string;
  project?: string | null;
  messages: Message[];
  /** `asks`: how many permissions it waits for, which the person gives at the computer. */
  run?: { id: string; step: ActivityEntry | null; asks: number } | null;
  queue: { id: string; text: string }[];
  waiting?: { id: string; prompt: string; approval: RunApproval } | null;
  failed?: string | null;
  /** How the last request ended when no answer came, with what stands in no message. */
  ended?: {
    id: string;
    status: TaskStatus;
    request: Message | null;
    said: string;
    images: string[];
    attempts: Attempt[];
  } | null;
}

/** A chat that nobody has written in has the store's own name. */
export const titleOf = (title: string | undefined) =>
  !title || title === "New conversation" ? t("New chat", "Nový chat") : title;

/** What is said in an agent's chat, and how its work there goes. */
export function useChat(agent: string, conversation = ""): { chat?: ChatState; problem?: unknown } {
  const [state, setState] = useState<{ chat?: ChatState; problem?: unknown }>({});
  useEffect(() => {
    let shown = conversation;
    return keepAsking<ChatState>(
      () => `/api/chat?agent=${encodeURIComponent(agent)}&conversation=${encodeURIComponent(shown)}`,
      1000,
      (chat) => {
        // The agent's latest chat stays the one that is shown, also when another one begins meanwhile.
        shown = conversation || (chat.conversationId ?? "");
        setState({ chat });
      },
      (problem) => setState(({ chat }) => ({ chat, problem })),
    );
  }, [agent, conversation]);
  return state;
}
