import { ChevronDown, X } from "lucide-react";
import { Fragment, type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import type { Attempt, TaskStatus } from "../bridge/records";
import { useStore } from "../bridge/store";
import { BrandSymbol } from "../design/BrandSymbol";
import { Button, IconButton } from "../components/Button";
import { EmptyState } from "../components/EmptyState";
import { FileChip } from "../components/FileChip";
import { Problem } from "../components/Page";
import { BusyIndicator } from "../components/Progress";
import { toSpokenText, announce } from "../components/Announcer";
import { endMessages } from "../components/endMessages";
import { stepInWords } from "../components/agentSteps";
import { describeAccountSwitch } from "../components/accountSwitch";
import { t } from "../texts";
import { explainIn } from "../texts/problems";
import { RunQuestion } from "./QuestionCards";
import { Chats } from "./Chats";
import { AnswerTimeContext, FormattedText, SuggestionContext } from "./FormattedText";
import { ViewHeader } from "./ViewHeader";
import { Face, Photo } from "./Pictures";
import { Composer } from "./Composer";
import { send, useOutbox } from "./outbox";
import css from "./phone.module.css";
import { openView } from "./route";
import { markAsSeen } from "./unread";
import { unreachable } from "./api/computer";
import { type ChatState, type Message, chatTitle, useChat } from "./api/chat";
import { type Agent, agentOf, cancelRun, isJustCreated, sendMessage, useHome } from "./api/home";
import { UnreachableError } from "./api/transport";

/** The computer sends only the last messages of a chat, and only the beginning of a very long message. */
const maxShown = { messages: 40, characters: 20_000 };

interface EndNoticeProps {
  status?: TaskStatus;
  failed?: string | null;
  onRetry?: () => Promise<unknown>;
}

/** Explains why there is no complete answer. */
function EndNotice({ status, failed, onRetry }: EndNoticeProps) {
  const words = status && endMessages[status]?.();
  return (
    <>
      {typeof failed === "string" && (
        <Problem problem={failed || t("This didn't work.", "Tohle se nepovedlo.")} onRetry={onRetry} />
      )}
      {words && (
        <p className={css.messageNote}>
          {words}
          {onRetry && (
            <Button size="small" onPress={onRetry}>
              {t("Try again", "Zkusit znovu")}
            </Button>
          )}
        </p>
      )}
    </>
  );
}

const Attempts = ({ attempts = [] }: { attempts?: Attempt[] }) =>
  attempts.map(({ said, next }, index) => (
    <Fragment key={index}>
      {said && <FormattedText text={said} />}
      <p className={css.messageNote}>{describeAccountSwitch(next)}</p>
    </Fragment>
  ));

function ChatMessage({ message, agent: { id: agent, name } }: { message: Message; agent: Agent }) {
  const { role, text: said, timestamp, docs, images, report, attempts, failure, ended, failed } = message;
  const isOwn = role === "user";
  const text = explainIn(said, failure);
  return (
    <article
      className={css.message}
      data-own={isOwn || undefined}
      aria-label={isOwn ? t("You wrote", "Napsali jste") : t("Answer from {0}", "Odpověď, {0}", name)}
    >
      {images.map((path) => (
        <Photo key={path} path={path} />
      ))}
      {docs.map((name, index) => (
        <FileChip key={index} path={name} />
      ))}
      <Attempts attempts={attempts} />
      <AnswerTimeContext value={timestamp}>
        {text && (isOwn ? <p>{text}</p> : <FormattedText text={text} />)}
      </AnswerTimeContext>
      {text.length >= maxShown.characters && (
        <p className={css.hint}>{t("The rest is on the computer.", "Zbytek je na počítači.")}</p>
      )}
      {report && (
        <p className={css.messageNote}>
          <Button size="small" onPress={() => openView({ kind: "chat", agent, conversation: report })}>
            {t("Open the report", "Otevřít přehled")}
          </Button>
        </p>
      )}
      <EndNotice status={ended} failed={failed} />
    </article>
  );
}

interface StickyScrollProps {
  /** When the last answer arrived. */
  answered?: number;
  /** Id of the latest message that the user has sent and the computer has not answered. */
  sent?: string;
  children: ReactNode;
}

/**
 * Scrolls to the end of its content and stays there when pictures or the keyboard change the height, until the user
 * scrolls away. Then it keeps the text that the user reads in place. Answers arrive complete: one that is longer than
 * the view is shown from its beginning.
 */
function StickyScroll({ answered, sent, children }: StickyScrollProps) {
  const list = useRef<HTMLDivElement>(null);
  /** What stays in place: the end, or a message at a distance from the top of the view. */
  const scrollAnchor = useRef<"end" | { message: Element; top: number } | undefined>("end");
  const topOf = (message: Element) => message.getBoundingClientRect().top - list.current!.getBoundingClientRect().top;
  /**
   * Scroll position that this component has set or was told. The browser reports a new one later, when a picture may
   * have made the list longer.
   */
  const lastScrollTop = useRef(0);
  const restoreScroll = () => {
    const { current: place } = scrollAnchor;
    const view = list.current!;
    if (place === "end") view.scrollTop = view.scrollHeight;
    // A different position means that the user is scrolling, which this would interrupt.
    else if (place?.message.isConnected && view.scrollTop === lastScrollTop.current)
      view.scrollTop += topOf(place.message) - place.top;
    else return;
    lastScrollTop.current = view.scrollTop;
  };
  const before = useRef({ answered, sent });
  useLayoutEffect(() => {
    const { current: last } = before;
    before.current = { answered, sent };
    if (sent && sent !== last.sent) scrollAnchor.current = "end";
    const latest = [...list.current!.querySelectorAll("article")].at(-1);
    const isLong = latest && latest.clientHeight >= list.current!.clientHeight;
    if (scrollAnchor.current === "end" && answered !== last.answered && isLong) {
      scrollAnchor.current = { message: latest, top: 12 };
      lastScrollTop.current = list.current!.scrollTop;
    }
    restoreScroll();
  });
  useLayoutEffect(() => {
    const watch = new ResizeObserver(restoreScroll);
    watch.observe(list.current!);
    watch.observe(list.current!.firstElementChild!);
    return () => watch.disconnect();
  }, []);
  /** Updates what stays in place after the user has scrolled. */
  const updateAnchor = ({ scrollHeight, scrollTop, clientHeight }: Element) => {
    if (scrollTop === lastScrollTop.current) return;
    lastScrollTop.current = scrollTop;
    const message = [...list.current!.querySelectorAll("article")].find((one) => topOf(one) + one.clientHeight > 0);
    const isAtEnd = scrollHeight - scrollTop - clientHeight < 60;
    scrollAnchor.current = isAtEnd ? "end" : message && { message, top: topOf(message) };
  };
  return (
    <div ref={list} className={css.scroll} onScroll={({ currentTarget }) => updateAnchor(currentTarget)}>
      <div className={css.messages}>{children}</div>
    </div>
  );
}

/** A queued request, which the user can still cancel. */
function QueuedRequest({ id, text }: { id: string; text: string }) {
  return (
    <article className={css.message} data-own data-waits>
      <p>{text}</p>
      <footer>
        {t("Next in line", "Je na řadě")}
        <IconButton icon={X} label={t("Take it back", "Vzít zpět")} onPress={() => cancelRun(id)} />
      </footer>
    </article>
  );
}

interface UnansweredRequestProps {
  agent: Agent;
  chat: ChatState;
  /** Repeats the request of this run. */
  onRetry: (run: string) => Promise<unknown>;
}

/** Shows what became of a request that has no answer, and whether changes wait for the user's decision. */
function UnansweredRequest({ agent, chat: { failed, ended, pendingMerge }, onRetry }: UnansweredRequestProps) {
  return (
    <>
      {ended?.request && <ChatMessage message={ended.request} agent={agent} />}
      {ended?.images.map((path) => (
        <Photo key={path} path={path} />
      ))}
      <Attempts attempts={ended?.attempts} />
      {ended?.said && <FormattedText text={ended.said} />}
      <EndNotice status={ended?.status} failed={failed} onRetry={ended ? () => onRetry(ended.id) : undefined} />
      {pendingMerge && (
        <p className={css.messageNote}>
          {t(
            "The changes are in a copy. At the computer you decide what happens to them.",
            "Změny jsou v kopii. U počítače rozhodnete, co s nimi bude.",
          )}
        </p>
      )}
    </>
  );
}

/** Returns a key for each message, which stays the same when the computer no longer sends the oldest ones. */
const keysOf = (messages: Message[]) =>
  messages.map(({ timestamp }, index) => {
    const earlier = messages.slice(0, index).filter((one) => one.timestamp === timestamp);
    return `${timestamp}-${earlier.length}`;
  });

function MessageList({ agent, chat, onRetry }: UnansweredRequestProps) {
  const { messages, run, queue, waiting } = chat;
  const keys = keysOf(messages);
  return (
    <>
      {messages.length >= maxShown.messages && (
        <p className={css.hint}>{t("Earlier messages are on the computer.", "Starší zprávy jsou na počítači.")}</p>
      )}
      {messages.map((message, index) => (
        <ChatMessage key={keys[index]} message={message} agent={agent} />
      ))}
      {messages.length === 0 && !run && queue.length === 0 && !waiting && !chat.ended && (
        <p className={css.hint}>
          {t("{0} is listening. What should be done?", "{0} poslouchá. Co je potřeba?", agent.name)}
        </p>
      )}
      {run && run.asks > 0 && (
        <p className={css.hint} role="status">
          {run.asks === 1
            ? t("{0} needs your permission at the computer.", "{0} potřebuje vaše svolení u počítače.", agent.name)
            : t(
                "{0} needs your permission for several things. Answer at the computer.",
                "{0} potřebuje vaše svolení k více věcem. Odpovězte u počítače.",
                agent.name,
              )}
        </p>
      )}
      {run && !run.asks && (
        <p className={css.now} role="status">
          <BrandSymbol size={18} working />
          <span>{stepInWords(run.step) || t("{0} is thinking…", "{0} přemýšlí…", agent.name)}</span>
        </p>
      )}
      {queue.map((one) => (
        <QueuedRequest key={one.id} {...one} />
      ))}
      {!run && !waiting && <UnansweredRequest agent={agent} chat={chat} onRetry={onRetry} />}
    </>
  );
}

/**
 * Announces a new answer to screen readers, a short one in full, or that there will be none. Returns when the latest
 * answer arrived.
 */
function useAnswerAnnouncement(name: string | undefined, chat: ChatState | undefined) {
  const latest = chat?.messages.findLast(({ role, ended }) => role !== "user" && !ended);
  const ending = chat?.ended && endMessages[chat.ended.status]?.();
  const announced = useRef<{ at?: number; ending?: string | null }>(undefined);
  useEffect(() => {
    if (!chat || name === undefined) return;
    const before = announced.current;
    announced.current = { at: latest?.timestamp, ending };
    if (!before) return;
    if (latest && before.at !== latest.timestamp)
      void toSpokenText(explainIn(latest.text, latest.failure)).then((text) =>
        announce(`${t("{0} has answered.", "{0} má hotovo.", name)} ${text}`.trim()),
      );
    else if (ending && before.ending !== ending) announce(ending);
  }, [chat === undefined, latest?.timestamp, ending, name]);
  return latest?.timestamp;
}

export function Chat({ agentId, conversation }: { agentId: string; conversation?: string }) {
  const { isGone, agent, at } = useHome(({ home }) => ({
    isGone: home !== undefined && !agentOf(home, agentId) && !isJustCreated(agentId),
    agent: agentOf(home, agentId),
    at: home?.chats.find((chat) => chat.agentId === agentId)?.at ?? 0,
  }));
  const { chat, problem } = useChat(agentId, conversation);
  const answered = useAnswerAnnouncement(agent?.name, chat);
  const [isOpen, setOpen] = useState(false);
  const isUnreachable = useStore(unreachable) !== undefined;
  const sent = useOutbox(agentId);
  /** The chat's state when the user sent something. It doesn't contain the resulting work yet. */
  const before = useRef<ChatState>(undefined);
  if (sent.length > 0) before.current = chat;
  const isDone = chat && chat !== before.current && !chat.run && !chat.waiting && chat.queue.length === 0;
  useEffect(() => {
    if (isDone) markAsSeen(agentId, at);
  }, [isDone, agentId, at]);
  if (!agent)
    return (
      <>
        <ViewHeader title="" />
        {isGone && <EmptyState title={t("This agent is gone", "Tenhle agent už tu není")} />}
      </>
    );

  const here = { agentId, conversationId: chat?.conversationId ?? conversation ?? "" };
  const retryRun = (run: string) => {
    before.current = chat;
    return sendMessage({ ...here, again: run });
  };
  const { run, waiting } = chat ?? {};
  return (
    <>
      <ViewHeader
        picture={<Face agent={agent} size={34} />}
        title={agent.name}
        detail={chat && [chatTitle(chat.title), chat.project].filter(Boolean).join(" · ")}
        onPress={() => setOpen(true)}
      >
        <ChevronDown aria-hidden />
      </ViewHeader>
      <SuggestionContext
        value={({ prompt }) => send({ place: agentId, to: agent.name, text: prompt, files: [] }, here)}
      >
        <StickyScroll answered={answered} sent={sent.at(-1)?.request}>
          {chat ? (
            <MessageList agent={agent} chat={chat} onRetry={retryRun} />
          ) : problem !== undefined && !(problem instanceof UnreachableError) ? (
            <Problem problem={problem} />
          ) : (
            <BusyIndicator label={t("Opening the chat…", "Otevírá se chat…")} />
          )}
        </StickyScroll>
      </SuggestionContext>
      {waiting && !isUnreachable && <RunQuestion key={waiting.approval.shown} run={waiting} agent={agent} />}
      <Composer
        place={agentId}
        to={agent.name}
        label={t("Write to {0}", "Zpráva pro: {0}", agent.name)}
        takesFiles
        onSend={(written) => send(written, here)}
        onStop={run ? () => cancelRun(run.id) : undefined}
      />
      {isOpen && chat && <Chats agent={agent} chat={chat} onClose={() => setOpen(false)} />}
    </>
  );
}
