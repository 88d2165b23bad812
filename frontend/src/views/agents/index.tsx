import { MessageCircle, MoreHorizontal, Pencil, Plus, Sparkles, Trash2 } from "lucide-react";
import { useId, useMemo, useState } from "react";
import type { Agent } from "../../bridge/records";
import { useWorkspace, removeRecord } from "../../bridge/workspace";
import { linkTo, navigate } from "../../frame/route";
import type { ViewProps } from "../../frame/page";
import { Avatar } from "../../components/Avatar";
import { Button, IconButton } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Menu } from "../../components/Menu";
import { Page } from "../../components/Page";
import { RemoveDialog } from "../../components/RemoveDialog";
import { SpokenSpace } from "../../components/Row";
import { unusedFace } from "../../components/faces";
import { t } from "../../texts";
import { presetAgents } from "../gallery/presetAgents";
import { Editor } from "./Editor";
import css from "./agents.module.css";
import { defaultRights, selectRightsData, currentRight } from "./rights";

function AgentCard({ agent, working, onRemove }: { agent: Agent; working: boolean; onRemove: () => void }) {
  const rightsData = useWorkspace(selectRightsData);
  const name = useId();
  return (
    <li className={css.agent}>
      <a href={linkTo("agents", agent.id)}>
        <Avatar face={agent.avatar} size={64} working={working} />
        <strong id={name} className="two-lines">
          {agent.name}
        </strong>
        <SpokenSpace />
        {agent.role && <p>{agent.role}</p>}
        <SpokenSpace />
        <small>{working ? t("Working now", "Právě pracuje") : currentRight(agent, rightsData).label}</small>
      </a>
      <footer>
        <Button
          aria-describedby={name}
          size="small"
          icon={MessageCircle}
          onPress={() => navigate("chat", "new", agent.id)}
        >
          {t("New chat", "Nový chat")}
        </Button>
        <Menu
          placement="bottom-end"
          items={[
            { label: t("Edit", "Upravit"), icon: Pencil, onChoose: () => navigate("agents", agent.id) },
            null,
            { label: t("Remove", "Odebrat"), icon: Trash2, danger: true, onChoose: onRemove },
          ]}
        >
          <IconButton size="small" icon={MoreHorizontal} label={t("More for {0}", "Další možnosti: {0}", agent.name)} />
        </Menu>
      </footer>
    </li>
  );
}

function AgentList() {
  const agents = useWorkspace(({ agents }) => agents);
  const working = useWorkspace(({ tasks }) =>
    Object.values(tasks)
      .filter(({ status }) => status === "running")
      .map(({ agentId }) => agentId),
  );
  const [removing, setRemoving] = useState<Agent>();
  const add = (
    <>
      <Button icon={Sparkles} onPress={() => navigate("agents", "gallery")}>
        {t("Browse the gallery", "Najít v galerii")}
      </Button>
      <Button icon={Plus} tone="main" onPress={() => navigate("agents", "new")}>
        {t("New agent", "Nový agent")}
      </Button>
    </>
  );
  if (agents.length === 0) {
    return (
      <EmptyState
        title={t("Nobody works for you yet", "Zatím pro vás nikdo nepracuje")}
        picture={
          <div className={css.candidates}>
            {presetAgents()
              .slice(0, 5)
              .map(({ name, avatar }) => (
                <Avatar key={name} face={avatar} size={56} />
              ))}
          </div>
        }
        action={add}
      >
        {t(
          "An agent has its own name, job and permissions. It remembers how you like things done.",
          "Agent má jméno, úkol a vlastní práva. Pamatuje si, jak to chcete mít.",
        )}
      </EmptyState>
    );
  }
  return (
    <Page
      wide
      title={t("Agents", "Agenti")}
      lead={t("Everyone who works for you.", "Ti, kdo pro vás pracují.")}
      actions={add}
    >
      <ul role="list" className={css.agents}>
        {agents.map((agent) => (
          <AgentCard
            key={agent.id}
            agent={agent}
            working={working.includes(agent.id)}
            onRemove={() => setRemoving(agent)}
          />
        ))}
      </ul>
      {removing && (
        <RemoveDialog
          onRemove={() => removeRecord("agents", removing.id)}
          name={removing.name}
          lead={t("Its chats and everything it made are kept.", "Jeho chaty a výsledky zůstanou.")}
          onClose={() => setRemoving(undefined)}
        />
      )}
    </Page>
  );
}

export default function Agents({ rest: [id, project] }: ViewProps) {
  const accounts = useWorkspace(({ accounts }) => accounts);
  const agents = useWorkspace(({ agents }) => agents);
  const fresh = useMemo<Agent>(
    () => ({
      id: crypto.randomUUID(),
      name: "",
      avatar: unusedFace(agents.map(({ avatar }) => avatar)),
      ...defaultRights(accounts),
      ...(project && { projects: [project] }),
    }),
    [id, project],
  );
  if (id === "new") return <Editor key={fresh.id} isNew agent={fresh} />;
  const known = agents.find((agent) => agent.id === id);
  return known ? <Editor key={known.id} isNew={false} agent={known} /> : <AgentList />;
}
