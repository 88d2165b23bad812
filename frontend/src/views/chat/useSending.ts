import { type RefObject, useMemo, useRef } from "react";
import type { Task } from "../../bridge/records";
import { deferNavigation } from "../../frame/route";
import type { ListHandle } from "../../components/VirtualList";
import { continuePrompt } from "../work/runs";
import type { EditedMessage } from "./MessageEditor";
import { type OutgoingMessage, retry, send } from "./sendMessage";
import type { useChat } from "./useChat";
import { focusMessageField } from "./focusMessageField";

/**
 * Returns functions that send something in an open chat. They stay the same while the chat grows, so that its messages
 * don't render again. `agentId` is the agent that continues an imported chat.
 */
export function useSending(chat: ReturnType<typeof useChat>, list: RefObject<ListHandle | null>, agentId: string) {
  const latest = useRef({ chat, agentId });
  latest.current = { chat, agentId };
  return useMemo(() => {
    const showEnd = () => {
      latest.current.chat.showNewest();
      list.current?.showEnd();
    };
    /** Shows the sent message: at the end of this chat, or in the new one that continues an imported chat. */
    const showSent = async (sent: ReturnType<typeof send>) => {
      const continueTo = deferNavigation();
      const task = await sent;
      const { chat } = latest.current;
      if (task.steered) await chat.reload();
      if (task.conversationId === chat.header!.id) showEnd();
      else continueTo("chat", task.conversationId);
      return task.conversationId;
    };
    const sendHere = (message: OutgoingMessage) => {
      const { chat, agentId } = latest.current;
      const header = chat.header!;
      return showSent(send(header.id, { agentId: header.agentId || agentId, branch: chat.branch, ...message }));
    };
    return {
      showEnd,
      sendMessage: (text: string, files: string[], awaitedRun?: string) => sendHere({ text, files, awaitedRun }),
      rewrite: ({ parentId, ...message }: EditedMessage) => sendHere({ ...message, branch: parentId }),
      retryRun: (task: Task) => {
        const { chat } = latest.current;
        focusMessageField(); // moves the focus, so that the next key doesn't press this again
        return showSent(retry(chat.header!.id, task, chat.branch));
      },
      continueRun: (task: Task) => {
        focusMessageField();
        return sendHere({
          text: continuePrompt(),
          agentId: task.agentId,
          // A completed answer is already in the chat.
          ...(task.status !== "completed" && { continueFrom: task.id }),
        });
      },
    };
  }, []);
}
