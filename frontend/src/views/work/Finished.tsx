import { Inbox } from "lucide-react";
import { memo, useEffect, useMemo, useState } from "react";
import { type Page, createPagedList, identifyEntry, listItems, useGrowing } from "../../bridge/pages";
import type { Task } from "../../bridge/records";
import { isOver, isShown } from "../../bridge/runs";
import { useStore } from "../../bridge/store";
import { useWaitingWork } from "../../bridge/waiting";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { go } from "../../frame/place";
import { Badge } from "../../parts/Badge";
import { SearchField } from "../../parts/Field";
import { Select } from "../../parts/Menu";
import { Filter as FilterButton, ListPane, Nothing } from "../../parts/Pane";
import { Problem } from "../../parts/Page";
import { Row, RowPlace, RowState } from "../../parts/Row";
import { VirtualList } from "../../parts/VirtualList";
import { agentOption, projectOption } from "../../parts/options";
import { formatAgo, t, useMinute } from "../../texts";
import { Face } from "../chat/Face";
import { placeOfRun, stateOf, useTaking } from "./runs";
import { useAbout } from "./useAbout";
import css from "./work.module.css";

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    endedRuns: { payload: object; result: Page<Task> };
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

const endOf = ({ finishedAt, createdAt }: Task) => finishedAt ?? createdAt;

/** Returns the finished runs. Updated when a run ends or the user hides one. */
function useFinished() {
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
  const { agent, project, name } = useTaking(task);
  useMinute();
  const state = stateOf(task);
  return (
    <Row
      chosen={chosen}
      leading={<Face agent={agent} size={30} />}
      title={about}
      detail={
        <>
          {state && <RowState {...state} />}
          {[name, formatAgo(endOf(task)), project?.name].filter(Boolean).join(" · ")}
        </>
      }
      onPress={() => go("work", placeOfRun(task))}
    />
  );
});

/** List of the finished runs, with a link to the current work. */
export function Finished({ chosen }: { chosen: string | undefined }) {
  const { filter, items, problem } = useFinished();
  const isGrowing = useGrowing(finished);
  const aboutOf = useAbout();
  const [query, setQuery] = useState(filter.query);
  const waiting = useWaitingWork();
  const filtered = Object.values(filter).some(Boolean);
  useEffect(() => {
    if (query === filter.query) return;
    const timer = setTimeout(() => void finished.choose({ ...filter, query }), 120);
    return () => clearTimeout(timer);
  }, [query, filter]);
  return (
    <ListPane
      label={t("Finished work", "Hotová práce")}
      head={
        <>
          <SearchField label={t("Search finished work", "Hledat v hotové práci")} value={query} onChange={setQuery} />
          <Filters filter={filter} onChange={finished.choose} />
        </>
      }
      above={
        <div className={css.now}>
          {problem !== undefined && <Problem problem={problem} onRetry={finished.reload} />}
          <Row
            chosen={chosen === undefined}
            leading={
              <span className={css.sign}>
                <Inbox aria-hidden />
              </span>
            }
            title={t("Now", "Teď")}
            detail={t("What's running and what's waiting for you", "Co se děje a co na vás čeká")}
            trailing={waiting > 0 && <Badge tone="agent">{waiting}</Badge>}
            onPress={() => go("work")}
          />
        </div>
      }
    >
      {items.length === 0 ? (
        <Nothing
          all={t("Show all", "Zobrazit vše")}
          onAll={filtered ? () => (setQuery(""), finished.choose(everything)) : undefined}
        >
          {isGrowing
            ? t("Searching…", "Hledá se…")
            : filtered
              ? t("No matching finished work.", "Žádná hotová práce neodpovídá.")
              : t("Finished work will appear here.", "Tady bude hotová práce.")}
        </Nothing>
      ) : (
        <VirtualList
          rows
          even
          estimate={57}
          label={t("Finished work", "Hotová práce")}
          items={items}
          asked={filter}
          identify={identifyEntry}
          onRange={finished.show}
          render={(task) =>
            typeof task === "number" ? (
              <RowPlace />
            ) : (
              <RunRow task={task} about={aboutOf(task)} chosen={placeOfRun(task) === chosen} />
            )
          }
        />
      )}
    </ListPane>
  );
}
