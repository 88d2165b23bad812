import { type PointerEvent, useLayoutEffect, useRef } from "react";
import { useAgentsByLastUse } from "../../bridge/agentOrder";
import { useDraftOptions } from "../../bridge/drafts";
import { isPromotionAgent } from "../../bridge/promotion";
import type { Agent, Conversation } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { setRecipient } from "../../frame/newMessage";
import { linkTo, navigate, deferNavigation } from "../../frame/route";
import { Button } from "../../components/Button";
import { EmptyState, BrandLines } from "../../components/EmptyState";
import { Select } from "../../components/Menu";
import { projectOption } from "../../components/options";
import { truncate, t } from "../../texts";
import { isReadOnly } from "../skills/skills";
import { Face } from "./Face";
import { ChatComposer } from "./ChatComposer";
import css from "./chat.module.css";
import { organize } from "./organize";
import { type ChatChoice, choiceOf, createChat, send, useFirstMessage } from "./sendMessage";
import { preloadChat } from "./useChat";

interface AgentChoiceProps {
  agents: readonly Agent[];
  value: string;
  onChange: (id: string) => void;
}

/** Who gets the first message, in which project, and with which model. */
interface Recipient {
  /** Agent and project of the address where this was chosen. */
  from: string;
  agentOf: string;
  /** Project that the user has chosen, "" for none. By default, it is the agent's. */
  chosen?: string;
  choice: ChatChoice;
}

const noRecipient: Recipient = { from: "/", agentOf: "", choice: {} };

const inView = 5;

/** Selects the agent that gets the first message. A few are visible, the others are in a menu. */
function AgentChoice({ agents, value, onChange }: AgentChoiceProps) {
  const shown = agents.slice(0, inView);
  const others = agents.slice(inView);
  return (
    <fieldset className={css.agents} aria-label={t("Who should do it?", "Kdo to má udělat?")}>
      {[undefined, ...shown].map((agent) => (
        <label key={agent?.id ?? ""}>
          <input
            type="radio"
            name="agent"
            checked={value === (agent?.id ?? "")}
            onChange={() => onChange(agent?.id ?? "")}
          />
          <Face agent={agent} size={34} />
          <span>
            {agent?.name ?? t("Just an answer", "Jen odpověď")}
            <small>{agent ? agent.role : t("Without an agent", "Bez agenta")}</small>
          </span>
        </label>
      ))}
      {others.length > 0 && (
        <Select
          label={t("More agents", "Další agenti")}
          value={others.some(({ id }) => id === value) ? value : ""}
          options={[
            { value: "", label: t("More agents", "Další agenti") },
            ...others.map(({ id, name, role }) => ({ value: id, label: name, hint: role })),
          ]}
          onChange={onChange}
        />
      )}
    </fieldset>
  );
}

export function NewChat({ agentId = "", projectId = "" }: { agentId?: string; projectId?: string }) {
  const agents = useAgentsByLastUse();
  const { projects, accounts, known, connected } = useWorkspace(({ projects, accounts }) => ({
    projects,
    accounts,
    known: accounts.length > 0,
    connected: accounts.some(({ status }) => status === "connected"),
  }));
  const from = `${agentId}/${projectId}`;
  const [recipient, updateRecipient] = useDraftOptions("new", "chat", noRecipient);
  const choose = (more: Partial<Recipient>) => updateRecipient({ ...more, from });
  // An address with an agent or a project replaces the recipient of an earlier draft.
  useLayoutEffect(() => {
    if (recipient.from !== from && from !== noRecipient.from)
      setRecipient({ from, agentOf: agentId, chosen: projectId || undefined, choice: {} } satisfies Recipient);
  });
  // If the first message is refused, its chat already exists and is used for the next try.
  const opened = useRef<{ chat: Conversation; agentId: string; project: string; choice: ChatChoice }>(undefined);
  const sendFirst = useFirstMessage();
  // The draft may name an agent, account or project that has been deleted since.
  const agent = agents.find(({ id }) => id === recipient.agentOf);
  const agentOf = agent?.id ?? "";
  const choice = choiceOf({ chatChoice: recipient.choice }, accounts);
  // Agents of the address's project come first. Choosing another project doesn't change their order.
  const knows = (agent: Agent) => agent.projects?.includes(projectId);
  const offered = [...agents.filter(knows), ...agents.filter((agent) => !knows(agent))];
  // By default, the chat is in the agent's first project, which has the files that it works on.
  const project = projects.find(({ id }) => id === (recipient.chosen ?? agent?.projects?.[0]))?.id ?? "";
  // Marketing agents can see the photos of the library, and some accounts can read the project's files.
  const findsFiles = useWorkspace(
    ({ accounts, settings }) =>
      agent &&
      (isPromotionAgent(agent, settings) ||
        accounts.find(({ id }) => id === (choice.accountId || agent.accountId))?.execution === "project-read"),
  );

  if (!connected)
    return (
      <EmptyState
        title={
          known
            ? t("No account is connected", "Není připojený žádný účet")
            : t("Connect an AI first", "Nejdřív připojte umělou inteligenci")
        }
        action={
          <Button tone="main" onPress={() => navigate("connections", "accounts")}>
            {t("Go to accounts", "K účtům")}
          </Button>
        }
      >
        {known
          ? t("Reconnect one to continue here.", "Jeden znovu připojte a můžete tu pokračovat.")
          : t("Then you can write to it here.", "Pak jí tu můžete psát.")}
      </EmptyState>
    );

  const open = async () => {
    const known = opened.current;
    const fits = known?.agentId === agentOf && known.project === project;
    const chat = fits ? known.chat : await createChat(agentOf, project, choice);
    if (fits && known.choice !== choice) await organize(chat.id, { chatChoice: choice });
    opened.current = { chat, agentId: agentOf, project, choice };
    return chat;
  };
  const start = async (text: string, files: string[], awaitedRun?: string) => {
    const continueTo = deferNavigation();
    const chat = await open();
    await sendFirst(chat.id, () => send(chat.id, { text, files, agentId: agentOf, awaitedRun }));
    await preloadChat(chat.id);
    opened.current = undefined; // if the user has pressed "New chat" meanwhile, the next message starts another chat
    continueTo("chat", chat.id);
    return chat.id;
  };

  // After a choice with the mouse, the text field gets the focus. With the arrow keys, the choice keeps it.
  const focusText = (event: PointerEvent<HTMLElement>) => {
    const page = event.currentTarget;
    if ((event.target as Element).closest("fieldset label")) setTimeout(() => page.querySelector("textarea")?.focus());
  };

  return (
    <section className={css.start} onPointerUp={focusText}>
      <BrandLines />
      <h1>{t("What needs doing?", "Co je potřeba udělat?")}</h1>
      {agents.length > 0 && (
        <AgentChoice agents={offered} value={agentOf} onChange={(agentOf) => choose({ agentOf })} />
      )}
      <ChatComposer
        draftKey="new"
        agent={agent}
        choice={choice}
        onChoice={(choice) => choose({ choice })}
        placeholder={
          agent
            ? t("Write to {0}", "Zpráva pro: {0}", truncate(agent.name))
            : t("Write what you need", "Napište, co potřebujete")
        }
        onSend={start}
        team={
          agent && {
            lead: agent,
            projectId: project,
            open: async () => (await open()).id,
            onStart: (id, continueTo) => continueTo("chat", id),
          }
        }
      />
      {projects.length > 0 && (
        <Select
          bare
          showLabel
          label={t("Project", "Projekt")}
          value={project}
          options={[{ value: "", label: t("None", "Žádný") }, ...projects.map(projectOption)]}
          onChange={(chosen) => choose({ chosen })}
        />
      )}
      {project && !agent && (
        <p className={css.hint}>
          {t(
            "Without an agent you only get an answer: the project's files can't be seen or changed.",
            "Bez agenta dostanete jen odpověď: soubory projektu se nedají číst ani měnit.",
          )}{" "}
          {agents.length === 0 && <a href={linkTo("agents", "new", project)}>{t("New agent", "Nový agent")}</a>}
        </p>
      )}
      {project && agent && isReadOnly(agent) && !findsFiles && (
        <p className={css.hint}>
          {t(
            "{0} only answers and can't see the project's files. Attach the ones that are needed.",
            "{0} jen odpovídá a soubory projektu nevidí. Přiložte ty, které jsou potřeba.",
            truncate(agent.name),
          )}
        </p>
      )}
    </section>
  );
}
