import { X } from "lucide-react";
import { type Board, boardAction } from "../../bridge/boards";
import { useUnsaved } from "../../bridge/drafts";
import { useWorkspace } from "../../bridge/workspace";
import { Avatar } from "../../components/Avatar";
import { Button, IconButton } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { TextArea, TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { discardUnsaved } from "../../components/discardUnsaved";
import { agentOption, projectOption } from "../../components/options";
import { useAttempt } from "../../components/useAttempt";
import { t } from "../../texts";
import { updateCardSetting } from "../reception/day";
import css from "./boards.module.css";

interface AgentsProps {
  chosen: string[];
  onChange: (ids: string[]) => void;
}

function AgentPicker({ chosen, onChange }: AgentsProps) {
  const agents = useWorkspace(({ agents }) => agents);
  const others = agents.filter(({ id }) => !chosen.includes(id));
  return (
    <div className={css.agents}>
      <span>{t("Agents who always see it", "Agenti, kteří ji vždy znají")}</span>
      {agents
        .filter(({ id }) => chosen.includes(id))
        .map(({ id, name, avatar }) => (
          <span key={id}>
            <Avatar face={avatar} size={22} />
            {name}
            <IconButton
              size="small"
              icon={X}
              label={t("Remove {0}", "Odebrat {0}", name)}
              onPress={() => onChange(chosen.filter((one) => one !== id))}
            />
          </span>
        ))}
      {others.length > 0 && (
        <Select
          label={t("Add an agent", "Přidat agenta")}
          value=""
          options={[{ value: "", label: t("Add an agent", "Přidat agenta") }, ...others.map(agentOption)]}
          onChange={(id) => id && onChange([...chosen, id])}
        />
      )}
    </div>
  );
}

interface Props {
  board: Board;
  onOpen: () => void;
  onClose: () => void;
}

/** Form for a board's name, style and project, and the agents that know it. */
export function StyleDialog({ board, onOpen, onClose }: Props) {
  const { id, daily = false } = board;
  const draftKey = `boards/${id}/style`;
  const { draft, changes, change, discard } = useUnsaved(draftKey, board);
  const projects = useWorkspace(({ projects }) => projects);
  const { busy, problem, attempt } = useAttempt();
  const save = () =>
    attempt(async () => {
      await boardAction("saveBoard", { id, ...changes });
      discard(changes);
      if ((changes.daily ?? daily) !== daily) await updateCardSetting();
      onClose();
    });
  return (
    <Dialog
      title={t("Name and style", "Název a styl")}
      onClose={() => (discardUnsaved(draftKey, onOpen), onClose())}
      onSubmit={save}
      footer={
        <Button tone="main" type="submit" busy={busy}>
          {t("Save", "Uložit")}
        </Button>
      }
    >
      {problem !== undefined && <Problem problem={problem} />}
      <TextField label={t("Name", "Název")} maxLength={80} value={draft.name} onChange={(name) => change({ name })} />
      <TextArea
        label={t("What it should feel like", "Jak má působit")}
        hint={t("Agents follow these words when they work on it.", "Agenti se těmi slovy řídí, když na ní pracují.")}
        placeholder={t("Calm, warm wood, nothing shiny", "Klid, teplé dřevo, nic lesklého")}
        maxLength={1200}
        value={draft.style}
        onChange={(style) => change({ style })}
      />
      {projects.length > 0 && (
        <Select
          showLabel
          label={t("Project", "Projekt")}
          value={projects.find(({ id }) => draft.projectIds.includes(id))?.id ?? ""}
          options={[{ value: "", label: t("No project", "Žádný projekt") }, ...projects.map(projectOption)]}
          onChange={(project) => change({ projectIds: project ? [project] : [] })}
        />
      )}
      <AgentPicker chosen={draft.agentIds} onChange={(agentIds) => change({ agentIds })} />
      <Toggle
        label={t("One card a day in the Reception", "Jedna karta denně v Recepci")}
        checked={draft.daily ?? false}
        onChange={(daily) => change({ daily })}
      />
    </Dialog>
  );
}
