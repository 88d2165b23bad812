import { Download, FileUp, MoreHorizontal, Pencil, Play, Plus, Trash2 } from "lucide-react";
import { useMemo, useState } from "react";
import { dropUnsaved, setUnsaved } from "../../bridge/drafts";
import { useWorkspace } from "../../bridge/workspace";
import { linkTo, navigate } from "../../frame/route";
import type { ViewProps } from "../../frame/page";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Menu } from "../../components/Menu";
import { Page } from "../../components/Page";
import { notify } from "../../components/Toast";
import { RemoveDialog } from "../../components/RemoveDialog";
import { markInvisibleInLine, markInvisible } from "../../components/invisibleCharacters";
import { formatAgo, t, useMinuteTick } from "../../texts";
import { workdays } from "../schedules/schedules";
import { Editor } from "./Editor";
import { RunPage } from "./RunPage";
import { StartDialog } from "./StartDialog";
import { StepOverview } from "./StepOverview";
import {
  type Step,
  type Workflow,
  workflowAction,
  isActive,
  isWorkflow,
  startInWords,
  stateOf,
  useRuns,
  startProblem,
} from "./workflows";
import css from "./workflows.module.css";

const openWorkflow = (...rest: string[]) => navigate("catalog", "workflows", ...rest);

/** A workflow that was read from a file and is not saved yet. */
let importedWorkflow: Workflow | undefined;

const markInvisibleInStep = (step: Step): Step =>
  step.kind === "approve"
    ? { ...step, text: markInvisibleInLine(step.text) }
    : { ...step, prompt: markInvisible(step.prompt), agentName: step.agentName && markInvisibleInLine(step.agentName) };

async function importWorkflow() {
  const imported = await workflowAction<Workflow | null>("import");
  if (!imported) return;
  // The file may come from somebody else. Invisible characters are replaced, since fields can't show them.
  importedWorkflow = {
    ...imported,
    name: markInvisibleInLine(imported.name),
    steps: imported.steps.map(markInvisibleInStep),
  };
  setUnsaved("workflows/file", {});
  openWorkflow("new", "file");
}

async function exportWorkflow(workflow: Workflow) {
  const saved = await workflowAction<{ path: string } | null>("export", { id: workflow.id });
  if (saved) notify(t("Saved as {0}", "Uloženo jako {0}", saved.path));
}

interface TileProps {
  workflow: Workflow;
  onStart: () => void;
  onRemove: () => void;
}

function Tile({ workflow, onStart, onRemove }: TileProps) {
  const [last] = useRuns(workflow.id);
  const state = last && stateOf(last);
  useMinuteTick();
  return (
    <li className={css.tile}>
      <a href={linkTo("catalog", "workflows", workflow.id)}>
        <header>
          <strong className="two-lines">{workflow.name}</strong>
          {state && (
            <Badge tone={state.tone} dot={last.status === "running"}>
              {isActive(last) ? state.label : `${state.label} · ${formatAgo(last.finishedAt ?? last.createdAt)}`}
            </Badge>
          )}
        </header>
        <StepOverview steps={workflow.steps} run={isActive(last) ? last : undefined} />
        <small>{startInWords(workflow)}</small>
        {workflow.lastError && <small>{startProblem(workflow)}</small>}
      </a>
      <footer>
        <Button size="small" icon={Play} disabled={isActive(last)} onPress={onStart}>
          {t("Start", "Spustit")}
        </Button>
        <Menu
          placement="bottom-end"
          items={[
            { label: t("Edit", "Upravit"), icon: Pencil, onChoose: () => openWorkflow(workflow.id, "edit") },
            {
              label: t("Save as a file…", "Uložit jako soubor…"),
              icon: Download,
              onChoose: () => exportWorkflow(workflow),
            },
            null,
            { label: t("Remove", "Odebrat"), icon: Trash2, danger: true, onChoose: onRemove },
          ]}
        >
          <IconButton
            size="small"
            icon={MoreHorizontal}
            label={t("More for {0}", "Další možnosti: {0}", workflow.name)}
          />
        </Menu>
      </footer>
    </li>
  );
}

function WorkflowList() {
  const workflows: Workflow[] = useWorkspace(({ settings }) => settings.filter(isWorkflow));
  const [starting, setStarting] = useState<Workflow>();
  const [removing, setRemoving] = useState<Workflow>();
  const add = (
    <>
      <Button icon={FileUp} onPress={importWorkflow}>
        {t("From a file…", "Ze souboru…")}
      </Button>
      <Button icon={Plus} tone="main" onPress={() => openWorkflow("new")}>
        {t("New workflow", "Nový postup")}
      </Button>
    </>
  );
  if (workflows.length === 0) {
    return (
      <EmptyState title={t("No workflow yet", "Zatím žádný postup")} action={add}>
        {t(
          "Several agents, one after another: each gets the previous one's result, and you approve wherever you want to be asked.",
          "Několik agentů po sobě: každý dostane výsledek toho předchozího a vy schvalujete tam, kde chcete.",
        )}
      </EmptyState>
    );
  }
  return (
    <Page
      title={t("Workflows", "Pracovní postupy")}
      lead={t("Several agents, one after another.", "Několik agentů, jeden po druhém.")}
      actions={add}
    >
      <ul role="list" className={css.tiles}>
        {workflows.map((workflow) => (
          <Tile
            key={workflow.id}
            workflow={workflow}
            onStart={() => setStarting(workflow)}
            onRemove={() => setRemoving(workflow)}
          />
        ))}
      </ul>
      {starting && (
        <StartDialog
          workflow={starting}
          onClose={() => setStarting(undefined)}
          onStarted={() => openWorkflow(starting.id)}
        />
      )}
      {removing && (
        <RemoveDialog
          name={removing.name}
          lead={t("What its agents wrote is kept in their chats.", "Co jeho agenti napsali, zůstane v jejich chatech.")}
          onRemove={async () => {
            await workflowAction("delete", { id: removing.id });
            dropUnsaved(removing.id);
          }}
          onClose={() => setRemoving(undefined)}
        />
      )}
    </Page>
  );
}

export default function Workflows({ rest: [id, what] }: ViewProps) {
  const known = useWorkspace(({ settings }) => settings.find((row) => row.id === id && isWorkflow(row))) as
    Workflow | undefined;
  const fresh = useMemo<Workflow>(
    () =>
      (what === "file" && importedWorkflow) || {
        id: "",
        name: "",
        steps: [{ kind: "agent", agentId: "", prompt: "" }],
        schedule: { enabled: false, time: "08:00", days: workdays },
        input: null,
      },
    [id, what],
  );
  if (id === "new") return <Editor key={what ?? "new"} draftKey={`workflows/${what ?? "new"}`} workflow={fresh} />;
  if (!known) return <WorkflowList />;
  return what === "edit" ? (
    <Editor key={known.id} draftKey={known.id} workflow={known} />
  ) : (
    <RunPage key={known.id} workflow={known} />
  );
}
