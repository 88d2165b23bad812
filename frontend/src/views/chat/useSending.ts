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
 * All ways to send something in an open chat. They stay the same while it grows, so that its messages need no new look.
 * `agentId` is who goes on with an imported one.
 */
export function useSending(chat: ReturnType<typeof useChat>, list: RefObject<ListHandle | null>, agentId: string) {
  const latest = useRef({ chat, agentId });
  latest.current = { chat, agentId };
  return useMemo(() => {
    const showEnd = () => {
      latest.current.chat.showNewest();
      list.current?.showEnd();
    };
    /** Shows what was sent: at the end of this chat, or in the new one that goes on with an imported chat. */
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
        writeOn(); // the next key must not press this again
        return follow(retry(chat.header!.id, task, chat.branch));
      },
      goOn: (task: Task) => {
        writeOn();
        return say({
          text: goOnWords(),
          agentId: task.agentId,
          // What has its answer stands in the chat.
          ...(task.status !== "completed" && { continueFrom: task.id }),
        });
      },
    };
  }, []);
}
