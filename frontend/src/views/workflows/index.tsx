import { Download, FileUp, MoreHorizontal, Pencil, Play, Plus, Trash2 } from "lucide-react";
import { useMemo, useState } from "react";
import { dropUnsaved, keepUnsaved } from "../../bridge/drafts";
import { useWorkspace } from "../../bridge/workspace";
import { address, go } from "../../frame/place";
import type { ViewProps } from "../../frame/page";
import { Badge } from "../../parts/Badge";
import { Button, IconButton } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { Menu } from "../../parts/Menu";
import { Page } from "../../parts/Page";
import { notify } from "../../parts/Toast";
import { Remove } from "../../parts/Remove";
import { showInLine, showUnseen } from "../../parts/unseen";
import { formatAgo, t, useMinute } from "../../texts";
import { workdays } from "../schedules/schedules";
import { Editor } from "./Editor";
import { RunPage } from "./Run";
import { Start } from "./Start";
import { Track } from "./Track";
import {
  type Step,
  type Workflow,
  act,
  isAtWork,
  isWorkflow,
  startInWords,
  stateOf,
  useRuns,
  whyNotStarted,
} from "./workflows";
import css from "./workflows.module.css";

const openWorkflow = (...rest: string[]) => go("catalog", "workflows", ...rest);

/** A workflow that was read from a file and is not saved yet. */
let brought: Workflow | undefined;

const seen = (step: Step): Step =>
  step.kind === "approve"
    ? { ...step, text: showInLine(step.text) }
    : { ...step, prompt: showUnseen(step.prompt), agentName: step.agentName && showInLine(step.agentName) };

async function bring() {
  const read = await act<Workflow | null>("import");
  if (!read) return;
  // The file may come from somebody else. Invisible characters are replaced, since fields can't show them.
  brought = { ...read, name: showInLine(read.name), steps: read.steps.map(seen) };
  keepUnsaved("workflows/file", {});
  openWorkflow("new", "file");
}

async function hand(workflow: Workflow) {
  const saved = await act<{ path: string } | null>("export", { id: workflow.id });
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
  useMinute();
  return (
    <li className={css.tile}>
      <a href={address("catalog", "workflows", workflow.id)}>
        <header>
          <strong className="two-lines">{workflow.name}</strong>
          {state && (
            <Badge tone={state.tone} dot={last.status === "running"}>
              {isAtWork(last) ? state.label : `${state.label} · ${formatAgo(last.finishedAt ?? last.createdAt)}`}
            </Badge>
          )}
        </header>
        <Track steps={workflow.steps} run={isAtWork(last) ? last : undefined} />
        <small>{startInWords(workflow)}</small>
        {workflow.lastError && <small>{whyNotStarted(workflow)}</small>}
      </a>
      <footer>
        <Button size="small" icon={Play} disabled={isAtWork(last)} onPress={onStart}>
          {t("Start", "Spustit")}
        </Button>
        <Menu
          placement="bottom-end"
          items={[
            { label: t("Edit", "Upravit"), icon: Pencil, onChoose: () => openWorkflow(workflow.id, "edit") },
            { label: t("Save as a file…", "Uložit jako soubor…"), icon: Download, onChoose: () => hand(workflow) },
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

function List() {
  const workflows: Workflow[] = useWorkspace(({ settings }) => settings.filter(isWorkflow));
  const [starting, start] = useState<Workflow>();
  const [leaving, leave] = useState<Workflow>();
  const add = (
    <>
      <Button icon={FileUp} onPress={bring}>
        {t("From a file…", "Ze souboru…")}
      </Button>
      <Button icon={Plus} tone="main" onPress={() => openWorkflow("new")}>
        {t("New workflow", "Nový postup")}
      </Button>
    </>
  );
  if (workflows.length === 0) {
    return (
      <Empty title={t("No workflow yet", "Zatím žádný postup")} action={add}>
        {t(
          "Several agents, one after another: each gets the previous one's result, and you approve wherever you want to be asked.",
          "Několik agentů po sobě: každý dostane výsledek toho předchozího a vy schvalujete tam, kde chcete.",
        )}
      </Empty>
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
            onStart={() => start(workflow)}
            onRemove={() => leave(workflow)}
          />
        ))}
      </ul>
      {starting && (
        <Start workflow={starting} onClose={() => start(undefined)} onStarted={() => openWorkflow(starting.id)} />
      )}
      {leaving && (
        <Remove
          name={leaving.name}
          lead={t("What its agents wrote is kept in their chats.", "Co jeho agenti napsali, zůstane v jejich chatech.")}
          onRemove={async () => {
            await act("delete", { id: leaving.id });
            dropUnsaved(leaving.id);
          }}
          onClose={() => leave(undefined)}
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
      (what === "file" && brought) || {
        id: "",
        name: "",
        steps: [{ kind: "agent", agentId: "", prompt: "" }],
        schedule: { enabled: false, time: "08:00", days: workdays },
        input: null,
      },
    [id, what],
  );
  if (id === "new") return <Editor key={what ?? "new"} place={`workflows/${what ?? "new"}`} workflow={fresh} />;
  if (!known) return <List />;
  return what === "edit" ? (
    <Editor key={known.id} place={known.id} workflow={known} />
  ) : (
    <RunPage key={known.id} workflow={known} />
  );
}
