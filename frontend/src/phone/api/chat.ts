import { useEffect, useState } from "react";
import type { ActivityEntry, Attempt, TaskStatus } from "../../bridge/records";
import { t } from "../../texts/index";
import { poll } from "./polling";
import type { RunApproval } from "./home";

export interface Message {
  role: string;
  text: string;
  timestamp: number;
  docs: string[];
  images: string[];
  /** Id of the chat with the report that this message announces. */
  report?: string;
  /** Texts of other accounts from before this one took over. */
  attempts?: Attempt[];
  /** An error message of the back end that is part of `text`. The page translates it. */
  failure?: string;
  /** Set if the answer is incomplete: how the work on it ended, and why it failed. */
  ended?: TaskStatus;
  failed?: string | null;
}

export interface ChatState {
  conversationId: string | null;
  title?: string;
  project?: string | null;
  messages: Message[];
  /** `asks`: number of permissions it waits for, which the user gives at the computer. */
  run?: { id: string; step: ActivityEntry | null; asks: number } | null;
  queue: { id: string; text: string }[];
  waiting?: { id: string; prompt: string; approval: RunApproval } | null;
  failed?: string | null;
  /** Whether changes are in a copy, until the user applies or discards them at the computer. */
  pendingMerge?: boolean;
  /** How the last request ended if it has no answer, with the data that no message contains. */
  ended?: {
    id: string;
    status: TaskStatus;
    request: Message | null;
    said: string;
    images: string[];
    attempts: Attempt[];
  } | null;
}

/** Returns the title of a chat. Unused chats have a default title from the back end. */
export const chatTitle = (title: string | undefined) =>
  !title || title === "New conversation" ? t("New chat", "Nový chat") : title;

/**
 * Polls the messages of an agent's chat and the state of the work there. By default, this is the agent's latest chat.
 */
export function useChat(agent: string, conversation = ""): { chat?: ChatState; problem?: unknown } {
  const [state, setState] = useState<{ chat?: ChatState; problem?: unknown }>({});
  useEffect(() => {
    let shown = conversation;
    return poll<ChatState>(
      () => `/api/chat?agent=${encodeURIComponent(agent)}&conversation=${encodeURIComponent(shown)}`,
      1000,
      (chat) => {
        // Stays at the chat that was the latest at first, even if another one begins.
        shown = conversation || (chat.conversationId ?? "");
        setState({ chat });
      },
      (problem) => setState(({ chat }) => ({ chat, problem })),
    );
  }, [agent, conversation]);
  return state;
}
