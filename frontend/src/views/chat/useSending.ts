import { type RefObject, useMemo, useRef } from "react";
import type { Task } from "../../bridge/records";
import { wayOn } from "../../frame/place";
import type { ListHandle } from "../../parts/VirtualList";
import { t } from "../../texts";
import type { Rewritten } from "./Rewrite";
import { type ChatChoice, type Message, retry, send } from "./sending";
import type { useChat } from "./useChat";
import { writeOn } from "./writeOn";

/** All ways to send something in an open chat. They stay the same while it grows, so that its messages need no new look. */
export function useSending(chat: ReturnType<typeof useChat>, choice: ChatChoice, list: RefObject<ListHandle | null>) {
  const latest = useRef({ chat, choice });
  latest.current = { chat, choice };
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
      if (task.conversationId !== chat.header!.id) return goOn("chat", task.conversationId);
      showEnd();
    };
    const say = (message: Omit<Message, "choice">) => {
      const { chat, choice } = latest.current;
      const header = chat.header!;
      return follow(send(header, { agentId: header.agentId, branch: chat.branch, ...message, choice }));
    };
    return {
      showEnd,
      sendMessage: (text: string, files: string[], waitsFor?: string) => say({ text, files, waitsFor }),
      rewrite: ({ after, ...message }: Rewritten) => say({ ...message, branch: after }),
      again: (task: Task) => {
        const { chat, choice } = latest.current;
        writeOn(); // the next key must not press this again
        return follow(retry(chat.header!, task, choice, chat.branch));
      },
      goOn: (task: Task) => {
        writeOn();
        return say({
          text: t("Continue where you left off.", "Pokračuj tam, kde jsi přestal."),
          agentId: task.agentId,
          // What has its answer stands in the chat.
          ...(task.status !== "completed" && { continueFrom: task.id }),
        });
      },
    };
  }, []);
}
