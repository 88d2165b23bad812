import { Square } from "lucide-react";
import { useState } from "react";
import { BrandSymbol } from "../design/BrandSymbol";
import { Badge } from "../components/Badge";
import { IconButton } from "../components/Button";
import { Row } from "../components/Row";
import { announce } from "../components/Announcer";
import { endMessages } from "../components/endMessages";
import { stepInWords } from "../components/agentSteps";
import { formatAgo, t } from "../texts";
import { Face } from "./Pictures";
import { Sheet } from "./Sheet";
import { useOutbox } from "./outbox";
import css from "./phone.module.css";
import { openView, useRoute } from "./route";
import { isUnread } from "./unread";
import { type Agent, type Home, cancelRun } from "./api/home";

const maxEarlier = 5;

const failed = () => <Badge tone="bad">{t("failed", "nepovedlo se")}</Badge>;

const asksAtComputer = () => t("Asks you at the computer", "Ptá se u počítače");

/** The current work of an agent in all of its chats, and the results of its earlier work. */
function Work({ home, agent, onClose }: { home: Home; agent: Agent; onClose: () => void }) {
  const running = home.running.filter(({ agentId }) => agentId === agent.id);
  const earlier = home.activity.filter(
    ({ agentId, status }) => agentId === agent.id && (status === "done" || status === "failed"),
  );
  const show = (conversation: string | null) => {
    onClose();
    openView({ kind: "chat", agent: agent.id, conversation: conversation ?? undefined });
  };
  return (
    <Sheet title={agent.name} onClose={onClose}>
      {running.length === 0 && <p>{t("Nothing is being done now.", "Teď se na ničem nepracuje.")}</p>}
      <div className={css.list}>
        {running.map(({ id, conversationId, status, prompt, step, asks }) => (
          <div key={id} className={css.withButton}>
            <Row
              title={prompt}
              detail={
                status === "queued"
                  ? t("Next in line", "Je na řadě")
                  : asks
                    ? asksAtComputer()
                    : stepInWords(step) || t("Thinking…", "Přemýšlí…")
              }
              onPress={() => show(conversationId)}
            />
            <IconButton
              icon={Square}
              label={t("Stop: {0}", "Zastavit: {0}", prompt)}
              onPress={() => cancelRun(id).then(() => announce(endMessages.cancelled()))}
            />
          </div>
        ))}
      </div>
      {earlier.length > 0 && (
        <section className={css.list}>
          <h3>{t("Earlier work", "Dřívější práce")}</h3>
          {earlier.slice(0, maxEarlier).map(({ id, text, status, at }) => (
            <Row key={id} title={text} trailing={status === "failed" ? failed() : formatAgo(at)} />
          ))}
        </section>
      )}
    </Sheet>
  );
}

function trailing(home: Home, { id, status }: Agent) {
  const waits = status === "waiting" || home.posts.some(({ agentId }) => agentId === id);
  const at = home.chats.find(({ agentId }) => agentId === id)?.at;
  if (waits) return <Badge tone="agent">{t("asks you", "ptá se")}</Badge>;
  if (status === "failed") return failed();
  if (at && isUnread(id, at)) return <Badge tone="you">{t("new", "nové")}</Badge>;
  return at && formatAgo(at);
}

export function AgentRow({ home, agent }: { home: Home; agent: Agent }) {
  const { opened } = useRoute();
  const [isOpen, setOpen] = useState(false);
  const [unsent] = useOutbox(agent.id);
  const asks = home.approvals.find(({ agentId }) => agentId === agent.id);
  const post = home.posts.find(({ agentId }) => agentId === agent.id)?.text;
  const chat = home.chats.find(({ agentId }) => agentId === agent.id);
  const running = home.running.filter(({ agentId }) => agentId === agent.id);
  const works = running.length > 0;
  const askingRun = running.find(({ asks }) => asks);
  const waits = Boolean(asks || post);
  return (
    <div className={css.withButton}>
      <Row
        leading={<Face agent={agent} />}
        title={agent.name}
        detail={
          unsent?.text ||
          asks?.prompt ||
          post ||
          (askingRun && asksAtComputer()) ||
          stepInWords(running.find(({ status }) => status === "running")?.step) ||
          chat?.preview ||
          t("Nothing yet. Say hello", "Zatím nic. Pozdravte")
        }
        trailing={unsent ? unsent.problem && failed() : (waits || !works) && trailing(home, agent)}
        chosen={opened?.kind === "chat" && opened.agent === agent.id}
        onPress={() =>
          openView({
            kind: "chat",
            agent: agent.id,
            conversation: (unsent?.goal ?? asks ?? askingRun ?? chat)?.conversationId || undefined,
          })
        }
      />
      {works && (
        <button
          type="button"
          aria-label={t("What {0} is doing", "Co dělá {0}", agent.name)}
          onClick={() => setOpen(true)}
        >
          <BrandSymbol size={20} working />
        </button>
      )}
      {isOpen && <Work home={home} agent={agent} onClose={() => setOpen(false)} />}
    </div>
  );
}
