import { Inbox } from "lucide-react";
import { memo, useEffect, useMemo, useState } from "react";
import { type ListPage, createPagedList, entryKey, listItems, useReloadWhileIndexing } from "../../bridge/pagedList";
import type { Task } from "../../bridge/records";
import { isOver, isShown } from "../../bridge/runs";
import { useStore } from "../../bridge/store";
import { useWaitingWorkCount } from "../../bridge/waiting";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Badge } from "../../components/Badge";
import { SearchField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { FilterButton, ListPane, NoResults } from "../../components/Pane";
import { Problem } from "../../components/Page";
import { Row, RowPlaceholder, RowState } from "../../components/Row";
import { VirtualList } from "../../components/VirtualList";
import { agentOption, projectOption } from "../../components/options";
import { formatAgo, t, useMinuteTick } from "../../texts";
import { Face } from "../chat/Face";
import { workPageId, stateOf, useRunAssignment } from "./runs";
import { useRunTitle } from "./useRunTitle";
import css from "./work.module.css";

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    endedRuns: { payload: object; result: ListPage<Task> };
  }
}

const outcomes = {
  done: { label: () => t("Done", "Hotovo"), statuses: ["completed"] },
  changed: { label: () => t("Changed files", "Změnilo soubory"), changed: true },
  failed: { label: () => t("Failed", "Nepovedlo se"), statuses: ["failed", "blocked", "interrupted"] },
  stopped: { label: () => t("Stopped by you", "Zastaveno vámi"), statuses: ["cancelled", "rejected"] },
};

type Outcome = keyof typeof outcomes;

interface Filter {
  query: string;
  agent: string;
  project: string;
  outcome: Outcome | "";
}

const everything: Filter = { query: "", agent: "", project: "", outcome: "" };

/** Finished runs, the latest first. */
const finished = createPagedList<Task, Filter>(everything, ({ outcome, ...asked }) => {
  const { statuses, changed }: { statuses?: string[]; changed?: boolean } = outcome ? outcomes[outcome] : {};
  return workspaceCall("endedRuns", { ...asked, statuses, changed });
});

const endTimeOf = ({ finishedAt, createdAt }: Task) => finishedAt ?? createdAt;

/** Returns the finished runs. Updated when a run ends or the user hides one. */
function useFinishedRuns() {
  const state = useStore(finished.listing);
  const over = useWorkspace(({ tasks }) => Object.values(tasks).filter(isOver).length);
  const hidden = useWorkspace(({ tasks }) =>
    Object.values(tasks)
      .filter((task) => !isShown(task))
      .map(({ id }) => id),
  );
  useEffect(() => void finished.reload(), [over, hidden.length]);
  return { ...state, items: useMemo(() => listItems(state, hidden), [state, hidden]) };
}

function Filters({ filter, onChange }: { filter: Filter; onChange: (filter: Filter) => void }) {
  const { agents, projects } = useWorkspace(({ agents, projects }) => ({ agents, projects }));
  const all = { value: "", label: t("All", "Všechny") };
  return (
    <FilterButton active={Object.values({ ...filter, query: "" }).some(Boolean)}>
      <Select
        showLabel
        label={t("Agent", "Agent")}
        value={filter.agent}
        options={[all, ...agents.map(agentOption)]}
        onChange={(agent) => onChange({ ...filter, agent })}
      />
      <Select
        showLabel
        label={t("Project", "Projekt")}
        value={filter.project}
        options={[all, ...projects.map(projectOption)]}
        onChange={(project) => onChange({ ...filter, project })}
      />
      <Select
        showLabel
        label={t("Outcome", "Výsledek")}
        value={filter.outcome}
        options={[
          { value: "" as const, label: t("Any", "Jakýkoli") },
          ...(Object.keys(outcomes) as Outcome[]).map((value) => ({ value, label: outcomes[value].label() })),
        ]}
        onChange={(outcome) => onChange({ ...filter, outcome })}
      />
    </FilterButton>
  );
}

const RunRow = memo(function RunRow({ task: listed, about, chosen }: { task: Task; about: string; chosen: boolean }) {
  const task = useWorkspace(({ tasks }) => tasks[listed.id]) ?? listed;
  const { agent, project, name } = useRunAssignment(task);
  useMinuteTick();
  const state = stateOf(task);
  return (
    <Row
      chosen={chosen}
      leading={<Face agent={agent} size={30} />}
      title={about}
      detail={
        <>
          {state && <RowState {...state} />}
          {[name, formatAgo(endTimeOf(task)), project?.name].filter(Boolean).join(" · ")}
        </>
      }
      onPress={() => navigate("work", workPageId(task))}
    />
  );
});

/** List of the finished runs, with a link to the current work. */
export function FinishedRuns({ chosen }: { chosen: string | undefined }) {
  const { filter, items, problem } = useFinishedRuns();
  const isIndexing = useReloadWhileIndexing(finished);
  const runTitle = useRunTitle();
  const [query, setQuery] = useState(filter.query);
  const waiting = useWaitingWorkCount();
  const filtered = Object.values(filter).some(Boolean);
  useEffect(() => {
    if (query === filter.query) return;
    const timer = setTimeout(() => void finished.setFilter({ ...filter, query }), 120);
    return () => clearTimeout(timer);
  }, [query, filter]);
  return (
    <ListPane
      label={t("Finished work", "Hotová práce")}
      head={
        <>
          <SearchField label={t("Search finished work", "Hledat v hotové práci")} value={query} onChange={setQuery} />
          <Filters filter={filter} onChange={finished.setFilter} />
        </>
      }
      above={
        <div className={css.now}>
          {problem !== undefined && <Problem problem={problem} onRetry={finished.reload} />}
          <Row
            chosen={chosen === undefined}
            leading={
              <span className={css.icon}>
                <Inbox aria-hidden />
              </span>
            }
            title={t("Now", "Teď")}
            detail={t("What's running and what's waiting for you", "Co se děje a co na vás čeká")}
            trailing={waiting > 0 && <Badge tone="agent">{waiting}</Badge>}
            onPress={() => navigate("work")}
          />
        </div>
      }
    >
      {items.length === 0 ? (
        <NoResults
          all={t("Show all", "Zobrazit vše")}
          onAll={filtered ? () => (setQuery(""), finished.setFilter(everything)) : undefined}
        >
          {isIndexing
            ? t("Searching…", "Hledá se…")
            : filtered
              ? t("No matching finished work.", "Žádná hotová práce neodpovídá.")
              : t("Finished work will appear here.", "Tady bude hotová práce.")}
        </NoResults>
      ) : (
        <VirtualList
          rows
          hasFixedHeight
          estimate={57}
          label={t("Finished work", "Hotová práce")}
          items={items}
          resetKey={filter}
          identify={entryKey}
          onRange={finished.show}
          render={(task) =>
            typeof task === "number" ? (
              <RowPlaceholder />
            ) : (
              <RunRow task={task} about={runTitle(task)} chosen={workPageId(task) === chosen} />
            )
          }
        />
      )}
    </ListPane>
  );
}
