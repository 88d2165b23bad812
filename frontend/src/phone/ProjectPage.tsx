import { Plus } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Button } from "../components/Button";
import { EmptyState } from "../components/EmptyState";
import { Row } from "../components/Row";
import { counted, t } from "../texts";
import { ViewHeader } from "./ViewHeader";
import { Face, ProjectIcon } from "./Pictures";
import { describeWork } from "./Projects";
import { AgentRow } from "./AgentRow";
import { Sheet } from "./Sheet";
import { Composer } from "./Composer";
import { type ComposedMessage, send } from "./outbox";
import css from "./phone.module.css";
import { openView } from "./route";
import writing from "./Composer.module.css";
import { createRequestIds } from "./api/computer";
import { type Agent, isJustCreated, useHome } from "./api/home";

const fewNotes = 2;

function Notes({ notes }: { notes: string[] }) {
  const [all, setAll] = useState(false);
  if (notes.length === 0) return null;
  return (
    <section className={css.notes}>
      <h2>{t("What is remembered", "Co si pamatuje")}</h2>
      {(all ? notes : notes.slice(0, fewNotes)).map((note, index) => (
        <p key={index}>{note}</p>
      ))}
      {!all && notes.length > fewNotes && (
        <Button tone="quiet" onPress={() => setAll(true)}>
          {counted(
            notes.length,
            ["Show all {0}", "Show all {0}"],
            ["Zobrazit {0}", "Zobrazit všechny {0}", "Zobrazit všech {0}"],
          )}
        </Button>
      )}
    </section>
  );
}

interface AgentPickerProps {
  agents: Agent[];
  onChoose: (id: string) => void;
  onClose: () => void;
}

function AgentPicker({ agents, onChoose, onClose }: AgentPickerProps) {
  return (
    <Sheet title={t("New chat with", "Nový chat s")} onClose={onClose}>
      <div className={css.list}>
        {agents.map((agent) => (
          <Row
            key={agent.id}
            leading={<Face agent={agent} />}
            title={agent.name}
            detail={agent.role}
            onPress={() => onChoose(agent.id)}
          />
        ))}
      </div>
    </Sheet>
  );
}

export function ProjectPage({ id }: { id: string }) {
  const home = useHome(({ home }) => home);
  const [chosen, setChosen] = useState<string>();
  const [isChoosing, setChoosing] = useState(false);
  const [requestIdOf] = useState(createRequestIds);
  const isHere = useRef(true);
  useEffect(() => () => void (isHere.current = false), []);
  const project = home?.projects.find((project) => project.id === id);
  if (!home || !project)
    return (
      <>
        <ViewHeader title={t("Project", "Projekt")} />
        {home && !isJustCreated(id) && <EmptyState title={t("This project is gone", "Tenhle projekt už tu není")} />}
      </>
    );
  const agents = home.agents.filter((agent) => project.agents.includes(agent.id));
  const agent = agents.find((agent) => agent.id === chosen) ?? agents[0];
  const begin = (written: ComposedMessage) => {
    const chat = { agentId: agent!.id, conversationId: requestIdOf(agent!.id), projectId: id };
    send(written, chat, () => {
      if (isHere.current) openView({ kind: "chat", agent: chat.agentId, conversation: chat.conversationId });
    });
  };
  return (
    <>
      <ViewHeader
        picture={<ProjectIcon project={project} size={34} />}
        title={project.name}
        detail={describeWork(home, project)}
      />
      <div className={css.scroll}>
        <div className={css.atBottom}>
          {project.brief && <p className={css.brief}>{project.brief}</p>}
          <Notes notes={project.notes} />
          <h2>{t("Agents", "Agenti")}</h2>
          {agents.map((agent) => (
            <AgentRow key={agent.id} home={home} agent={agent} />
          ))}
          <Button tone="quiet" icon={Plus} onPress={() => openView({ kind: "newAgent", project: id })}>
            {t("New agent", "Nový agent")}
          </Button>
        </div>
      </div>
      {agent && (
        <Composer
          key={agent.id}
          place={`project/${id}`}
          to={agent.name}
          label={t("New chat with {0}", "Nový chat: {0}", agent.name)}
          takesFiles
          onSend={begin}
          before={
            <button
              type="button"
              className={writing.recipient}
              aria-label={t("With whom: {0}", "S kým: {0}", agent.name)}
              onClick={() => setChoosing(true)}
            >
              <Face agent={agent} size={32} />
            </button>
          }
        />
      )}
      {isChoosing && (
        <AgentPicker
          agents={agents}
          onClose={() => setChoosing(false)}
          onChoose={(id) => {
            setChosen(id);
            setChoosing(false);
          }}
        />
      )}
    </>
  );
}
