import { ChevronDown, X } from "lucide-react";
import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useStore } from "../bridge/store";
import { Symbol } from "../design/Symbol";
import { IconButton } from "../parts/Button";
import { Empty } from "../parts/Empty";
import { FileChip } from "../parts/FileChip";
import { Problem } from "../parts/Page";
import { Working } from "../parts/Progress";
import { t } from "../texts";
import { RunQuestion } from "./Asking";
import { Chats } from "./Chats";
import { Formatted, Suggested } from "./Formatted";
import { Head } from "./Head";
import { Face, Photo } from "./Pictures";
import { Writing } from "./Writing";
import css from "./phone.module.css";
import { noteSeen } from "./seen";
import { away } from "./talk/computer";
import { type ChatState, type Message, titleOf, useChat } from "./talk/chat";
import { type Agent, agentOf, cancelRun, sendMessage, useHome } from "./talk/home";
import { Away } from "./talk/road";

function Said({ message: { role, text, docs, images } }: { message: Message }) {
  const isOwn = role === "user";
  return (
    <article className={css.said} data-own={isOwn || undefined}>
      {images.map((path) => (
        <Photo key={path} path={path} />
      ))}
      {docs.map((name, index) => (
        <FileChip key={index} path={name} />
      ))}
      {text && (isOwn ? <p>{text}</p> : <Formatted text={text} />)}
    </article>
  );
}

/** A list whose end is in view stays at its end, whatever grows or shrinks: answers, pictures, the keyboard. */
function End({ children }: { children: ReactNode }) {
  const list = useRef<HTMLDivElement>(null);
  const isAtEnd = useRef(true);
  const follow = () => {
    if (isAtEnd.current) list.current!.scrollTop = list.current!.scrollHeight;
  };
  useLayoutEffect(follow);
  useLayoutEffect(() => {
    const watch = new ResizeObserver(follow);
    watch.observe(list.current!);
    watch.observe(list.current!.firstElementChild!);
    return () => watch.disconnect();
  }, []);
  return (
    <div
      ref={list}
      className={css.scroll}
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) =>
        (isAtEnd.current = scrollHeight - scrollTop - clientHeight < 60)
      }
    >
      <div className={css.talk}>{children}</div>
    </div>
  );
}

/** A request that is not under way: it can still be taken back. */
function NextInLine({ id, text }: { id: string; text: string }) {
  return (
    <article className={css.said} data-own data-waits>
      <p>{text}</p>
      <footer>
        {t("Next in line", "Je na řadě")}
        <IconButton icon={X} label={t("Take it back", "Vzít zpět")} onPress={() => cancelRun(id)} />
      </footer>
    </article>
  );
}

/** Files went along once; a request that never came as far as the chat is not known here. */
const canAskAgain = (last: Message | undefined) =>
  last?.role === "user" && last.docs.length === 0 && last.images.length === 0;

interface TalkProps {
  agent: Agent;
  chat: ChatState;
  onAgain: () => Promise<unknown>;
}

function Talk({ agent, chat: { messages, run, queue, waiting, failed }, onAgain }: TalkProps) {
  return (
    <>
      {messages.map((message, index) => (
        <Said key={`${message.timestamp}-${index}`} message={message} />
      ))}
      {messages.length === 0 && !run && !waiting && (
        <p className={css.hello}>
          {t("{0} is listening. What should be done?", "{0} poslouchá. Co je potřeba?", agent.name)}
        </p>
      )}
      {run && (
        <p className={css.now} role="status">
          <Symbol size={18} working />
          <span>{run.last || t("{0} is thinking…", "{0} přemýšlí…", agent.name)}</span>
        </p>
      )}
      {queue.map((one) => (
        <NextInLine key={one.id} {...one} />
      ))}
      {typeof failed === "string" && !run && !waiting && (
        <Problem
          problem={failed || t("This didn't work.", "Tohle se nepovedlo.")}
          onRetry={canAskAgain(messages.at(-1)) ? onAgain : undefined}
        />
      )}
    </>
  );
}

export function Chat({ agentId, conversation }: { agentId: string; conversation?: string }) {
  const { isKnown, agent, at } = useHome(({ home }) => ({
    isKnown: home !== undefined,
    agent: agentOf(home, agentId),
    at: home?.chats.find((chat) => chat.agentId === agentId)?.at ?? 0,
  }));
  const { chat, problem } = useChat(agentId, conversation);
  const [isOpen, setOpen] = useState(false);
  const isAway = useStore(away) !== undefined;
  const isDone = chat && !chat.run && chat.queue.length === 0;
  useEffect(() => {
    if (isDone) noteSeen(agentId, at);
  }, [isDone, agentId, at]);
  if (!agent)
    return (
      <>
        <Head title="" />
        {isKnown && <Empty title={t("This agent is gone", "Tenhle agent už tu není")} />}
      </>
    );

  const send = (text: string, files: string[] = []) =>
    sendMessage({ agentId, conversationId: chat?.conversationId ?? "", text, files });
  const own = chat?.messages.filter(({ role }) => role === "user") ?? [];
  const again = () => send(own.at(-1)?.text ?? "");
  const { run, waiting } = chat ?? {};
  return (
    <>
      <Head
        picture={<Face agent={agent} size={34} />}
        title={agent.name}
        detail={chat && [titleOf(chat.title), chat.project].filter(Boolean).join(" · ")}
        onPress={() => setOpen(true)}
      >
        <ChevronDown aria-hidden />
      </Head>
      <Suggested value={({ prompt }) => send(prompt)}>
        <End>
          {chat ? (
            <Talk agent={agent} chat={chat} onAgain={again} />
          ) : problem !== undefined && !(problem instanceof Away) ? (
            <Problem problem={problem} />
          ) : (
            <Working label={t("Opening the chat…", "Otevírá se chat…")} />
          )}
        </End>
      </Suggested>
      {waiting && !isAway && <RunQuestion key={waiting.approval.shown} run={waiting} agent={agent} />}
      <Writing
        place={agentId}
        to={agent.name}
        label={t("Write to {0}", "Zpráva pro: {0}", agent.name)}
        takesFiles
        onSend={send}
        onStop={run ? () => cancelRun(run.id) : undefined}
        hasCome={(text) => [own.at(-1)?.text, waiting?.approval.text, chat?.queue.at(-1)?.text].includes(text)}
      />
      {isOpen && chat && <Chats agent={agent} chat={chat} onClose={() => setOpen(false)} />}
    </>
  );
}
