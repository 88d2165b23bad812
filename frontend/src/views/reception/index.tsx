import { MessageCircle, Plus, RotateCcw, Square } from "lucide-react";
import { useRef, useState } from "react";
import { call } from "../../bridge/call";
import { useDraft } from "../../bridge/drafts";
import { useAnswerText, useSteps } from "../../bridge/live";
import { useMarkAsSeen } from "../../bridge/unread";
import type { Task } from "../../bridge/records";
import { userPromptOf, chatOf, isRequestedByUser, isOver, isShown, stopRun } from "../../bridge/runs";
import { createStore, useStore } from "../../bridge/store";
import { useWholeRun } from "../../bridge/wholeRuns";
import { useFileDrop } from "../../bridge/useFileDrop";
import { refreshWorkspace, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { navigate, createRouteCheck, deferNavigation } from "../../frame/route";
import { CurrentActivity } from "../../components/Activity";
import { Button } from "../../components/Button";
import { CopyButton } from "../../components/Code";
import { Composer } from "../../components/Composer";
import { BrandLines } from "../../components/EmptyState";
import { Markdown } from "../../components/Markdown";
import { Problem } from "../../components/Page";
import { report } from "../../components/Toast";
import { removeSentText } from "../../components/removeSentText";
import { failureMessage } from "../../components/failureMessage";
import { currentLanguage, t, useMinuteTick } from "../../texts";
import { greeting } from "../../texts/greeting";
import { AttachMenu, AttachedFiles } from "../chat/AttachedFiles";
import { Templates } from "../chat/Templates";
import { ChatComposer } from "../chat/ChatComposer";
import { useAttachments } from "../chat/attachments";
import { chatsBeingDeleted } from "../chat/organize";
import { type ChatChoice, retry, send, useFirstMessage } from "../chat/sendMessage";
import { runTitle } from "../work/runs";
import { useChatTitles } from "../work/useRunTitle";
import { DayLine } from "./DayLine";
import { FirstSteps } from "./FirstSteps";
import { chosenName, day } from "./day";
import css from "./reception.module.css";

/** Asks any connected account, without an agent. */
async function ask(chat: string, prompt: string, files: string[]): Promise<Task> {
  const task = await call("create_run", {
    conversationId: chat,
    accountId: "auto",
    agentId: "",
    model: "",
    prompt,
    includeContext: true,
    quick: files.length === 0,
    attachments: files.length > 0 ? files : null,
    language: currentLanguage(),
  });
  await refreshWorkspace();
  return task;
}

/** Whether the run answers the question. Its record may only contain the beginning of a long one. */
const isAnswerTo = (task: Task, question: string) =>
  userPromptOf(task) === question || (task.cut === true && question.startsWith(userPromptOf(task).replace(/…$/, "")));

/** The run of the latest question, kept while the user is on other pages. */
const latestQuestion = createStore<Task | undefined>(undefined);

/** Field for the next question. It continues in the chat, which contains the first one. */
function FollowUp({ chat }: { chat: string }) {
  const [choice, choose] = useState<ChatChoice>({});
  const sendFollowUp = async (text: string, files: string[]) => {
    const continueTo = deferNavigation();
    if (Object.values(choice).some(Boolean))
      await workspaceCall("organize", { id: chat, patch: { chatChoice: choice } });
    await send(chat, { text, files });
    continueTo("chat", chat);
    return chat;
  };
  return (
    <div className={css.next}>
      <ChatComposer
        draftKey={chat}
        agent={undefined}
        choice={choice}
        onChoice={choose}
        placeholder={t("Ask a follow-up", "Zeptat se na něco dalšího")}
        onSend={sendFollowUp}
      />
    </div>
  );
}

function Answer({ question, task, onNewQuestion }: { question: string; task: Task; onNewQuestion: () => void }) {
  const whole = useWholeRun(task);
  const text = useAnswerText(whole);
  const { activity } = useSteps(whole);
  const running = !isOver(task);
  useMarkAsSeen(chatOf(task)); // marks the chat as read
  return (
    <article className={css.answer} aria-busy={running}>
      <div className={css.scroll} tabIndex={0}>
        <h1 title={question}>{question}</h1>
        {text && <Markdown text={text} streaming={running} />}
        {running && !text && <CurrentActivity entries={activity} />}
        {task.status === "failed" && (
          <Problem
            problem={failureMessage(task) || t("The question wasn't answered.", "Otázka zůstala bez odpovědi.")}
          />
        )}
      </div>
      {!running && text && <FollowUp chat={task.conversationId} />}
      <footer>
        {running ? (
          <Button icon={Square} onPress={() => stopRun(task.id)}>
            {t("Stop", "Zastavit")}
          </Button>
        ) : (
          <>
            {task.status === "failed" && (
              <Button icon={RotateCcw} onPress={() => retry(task.conversationId, task)}>
                {t("Try again", "Zkusit znovu")}
              </Button>
            )}
            <Button icon={Plus} tone="main" onPress={onNewQuestion}>
              {t("Ask something else", "Zeptat se na něco jiného")}
            </Button>
            <Button icon={MessageCircle} onPress={() => navigate("chat", task.conversationId)}>
              {t("Continue in the chat", "Pokračovat v chatu")}
            </Button>
            {text && <CopyButton formatted text={text} />}
          </>
        )}
      </footer>
    </article>
  );
}

const examples = () => [
  t(
    "Explain this letter from the tax office in plain English: ",
    "Vysvětli mi srozumitelně tuto zprávu z finančního úřadu: ",
  ),
  t(
    "Write a friendly reminder to a customer who hasn't paid yet",
    "Napiš přátelskou upomínku zákazníkovi, který ještě nezaplatil",
  ),
  t(
    "Plan a weekend in Vienna for four, with one rainy day",
    "Naplánuj víkend ve Vídni pro čtyři, s jedním deštivým dnem",
  ),
];

const maxRecent = 3;

/** Returns the first run of each of the user's latest chats, except archived ones, which `names` lacks. */
function useRecentChats(names: ReadonlyMap<string, string> | undefined): Task[] {
  const beingDeleted = useStore(chatsBeingDeleted);
  return useWorkspace(({ tasks }) => {
    const runs = Object.values(tasks);
    const recent = new Set<string>();
    for (const task of runs.toReversed()) {
      if (recent.size === maxRecent) break;
      const chat = chatOf(task);
      if (!chat || beingDeleted.includes(chat) || (names?.size && !names.has(chat))) continue;
      if (isShown(task) && isRequestedByUser(task) && !task.continued) recent.add(chat);
    }
    return [...recent].map((chat) => runs.find((task) => chatOf(task) === chat)!);
  });
}

/** Suggestions for a start: the latest chats, or examples for a new user. */
function StartSuggestions({ hidden, onExample }: { hidden: boolean; onExample: (text: string) => void }) {
  const names = useChatTitles();
  const recent = useRecentChats(names);
  return (
    <ul role="list" className={css.examples} data-hidden={hidden || !names || undefined}>
      {recent.length > 0
        ? recent.map((task) => (
            <li key={chatOf(task)}>
              <Button tone="quiet" icon={MessageCircle} onPress={() => navigate("chat", chatOf(task))}>
                {names?.get(chatOf(task)!) || runTitle(task, names)}
              </Button>
            </li>
          ))
        : examples().map((example) => (
            <li key={example}>
              <Button tone="quiet" onPress={() => onExample(example)}>
                {example}
              </Button>
            </li>
          ))}
    </ul>
  );
}

function Greeting() {
  const chosen = useWorkspace(({ settings }) => chosenName(settings).trim());
  const { userName } = useStore(day);
  useMinuteTick();
  return <p className={css.greeting}>{greeting(chosen || userName || "")}</p>;
}

function Question({ onAsked }: { onAsked: (task: Task) => void }) {
  const [text, write] = useDraft("reception");
  const files = useAttachments("reception");
  const over = useFileDrop(files.add);
  const composer = useRef<HTMLDivElement>(null);
  const [problem, setProblem] = useState<unknown>();
  const [sending, setSending] = useState(false);
  // If the question is refused, its chat already exists and is used for the next try.
  const chat = useRef<string>(undefined);
  const sendFirst = useFirstMessage();
  const send = async () => {
    if (files.problem) return files.recheck();
    setSending(true);
    setProblem(undefined);
    const isHere = createRouteCheck();
    try {
      const id = (chat.current ??= (await workspaceCall("newConversation", { accountId: "auto" })).id);
      onAsked(await sendFirst(id, () => ask(id, text, files.paths)));
      write(removeSentText(text));
      files.paths.forEach(files.remove);
    } catch (failure) {
      (isHere() ? setProblem : report)(failure);
      void files.recheck();
    }
    setSending(false);
  };
  const fillExample = (example: string) => {
    write(example);
    composer.current?.querySelector("textarea")?.focus();
  };
  return (
    <section className={css.start}>
      <BrandLines />
      <Greeting />
      <h1>{t("What do you need?", "Co potřebujete?")}</h1>
      <div className={css.composer} ref={composer}>
        <Composer
          label={t("Your question", "Vaše otázka")}
          placeholder={
            over
              ? t("Drop the files here", "Pusťte soubory sem")
              : t(
                  "Ask anything. The right AI answers, no need to choose.",
                  "Zeptejte se na cokoli. Odpoví ta správná AI, vybírat nemusíte.",
                )
          }
          text={text}
          onChange={write}
          onSend={send}
          sending={sending}
          onPaste={files.paste}
          above={files.paths.length > 0 && <AttachedFiles files={files} />}
        >
          <AttachMenu files={files} />
          <Templates text={text} onChange={write} />
        </Composer>
        {problem !== undefined && <Problem problem={problem} />}
      </div>
      <StartSuggestions hidden={text !== ""} onExample={fillExample} />
    </section>
  );
}

export default function Reception() {
  const connected = useWorkspace(({ accounts }) => accounts.some(({ status }) => status === "connected"));
  const asked = useStore(latestQuestion);
  const isLeaving = useStore(chatsBeingDeleted, (all) => all.includes(asked?.conversationId ?? ""));
  // An answer that needs tools, or a further part, comes from another run.
  const answering = useWorkspace(
    ({ tasks }) =>
      asked &&
      Object.values(tasks).findLast(
        (task) =>
          task.conversationId === asked.conversationId &&
          isShown(task) &&
          (task.continued || isAnswerTo(task, asked.prompt)),
      ),
  );
  // The answer is no longer shown when its chat was deleted.
  if (asked && answering && !isLeaving)
    return <Answer question={asked.prompt} task={answering} onNewQuestion={() => latestQuestion.set(undefined)} />;
  return (
    <div className={css.reception}>
      {connected ? (
        <>
          <Question onAsked={latestQuestion.set} />
          <DayLine />
        </>
      ) : (
        <FirstSteps />
      )}
    </div>
  );
}
