import { type RefObject, useMemo, useRef } from "react";
import type { Task } from "../../bridge/records";
import { wayOn } from "../../frame/place";
import type { ListHandle } from "../../parts/VirtualList";
import { goOnWords } from "../work/runs";
import type { Rewritten } from "./Rewrite";
import { type Message, retry, send } from "./sending";
import type { useChat } from "./useChat";
import { writeOn } from "./writeOn";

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
    const follow = async (sent: ReturnType<typeof send>) => {
      const goOn = wayOn();
      const task = await sent;
      const { chat } = latest.current;
      if (task.steered) await chat.reload();
      if (task.conversationId === chat.header!.id) showEnd();
      else goOn("chat", task.conversationId);
      return task.conversationId;
    };
    const say = (message: Message) => {
      const { chat, agentId } = latest.current;
      const header = chat.header!;
      return follow(send(header.id, { agentId: header.agentId || agentId, branch: chat.branch, ...message }));
    };
    return {
      showEnd,
      sendMessage: (text: string, files: string[], waitsFor?: string) => say({ text, files, waitsFor }),
      rewrite: ({ after, ...message }: Rewritten) => say({ ...message, branch: after }),
      again: (task: Task) => {
        const { chat } = latest.current;
        writeOn(); // moves the focus, so that the next key doesn't press this again
        return follow(retry(chat.header!.id, task, chat.branch));
      },
      goOn: (task: Task) => {
        writeOn();
        return say({
          text: goOnWords(),
          agentId: task.agentId,
          // A completed answer is already in the chat.
          ...(task.status !== "completed" && { continueFrom: task.id }),
        });
      },
    };
  }, []);
}
