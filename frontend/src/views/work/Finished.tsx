import { Inbox } from "lucide-react";
import { memo, useDeferredValue, useMemo, useState } from "react";
import type { Task } from "../../bridge/records";
import { isOver, isShown } from "../../bridge/runs";
import { useWaitingRuns } from "../../bridge/waiting";
import { useWorkspace } from "../../bridge/workspace";
import { go } from "../../frame/place";
import { Badge } from "../../parts/Badge";
import { SearchField } from "../../parts/Field";
import { Select } from "../../parts/Menu";
import { Filter as FilterButton, ListPane, Nothing } from "../../parts/Pane";
import { Row } from "../../parts/Row";
import { VirtualList } from "../../parts/VirtualList";
import { formatAgo, t, useMinute } from "../../texts";
import { Face } from "../chat/Face";
import { type Outcome, aboutOf, outcomes, stateOf, useTaking } from "./runs";
import css from "./work.module.css";

interface Filter {
  agent: string;
  project: string;
  outcome: Outcome | "";
}

const everything: Filter = { agent: "", project: "", outcome: "" };

const endOf = ({ finishedAt, createdAt }: Task) => finishedAt ?? createdAt;

/** The runs that are over, the latest first. */
function useFinished({ agent, project, outcome }: Filter, search: string): Task[] {
  const tasks = useWorkspace(({ tasks }) => tasks);
  const over = useMemo(
    () =>
      Object.values(tasks)
        .filter((task) => isOver(task) && isShown(task))
        .sort((left, right) => endOf(right) - endOf(left)),
    [tasks],
  );
  return useMemo(() => {
    const words = search.toLowerCase().split(/\s+/).filter(Boolean);
    return over.filter((task) => {
      if (agent && task.agentId !== agent) return false;
      if (project && task.projectId !== project) return false;
      if (outcome && !outcomes[outcome].fits(task)) return false;
      const text = words.length > 0 ? (task.chatPrompt || task.prompt).toLowerCase() : "";
      return words.every((word) => text.includes(word));
    });
  }, [over, agent, project, outcome, search]);
}

function Filters({ filter, onChange }: { filter: Filter; onChange: (filter: Filter) => void }) {
  const { agents, projects } = useWorkspace(({ agents, projects }) => ({ agents, projects }));
  const all = { value: "", label: t("All", "Všechny") };
  return (
    <FilterButton active={Object.values(filter).some(Boolean)}>
      <Select
        showLabel
        label={t("Agent", "Agent")}
        value={filter.agent}
        options={[all, ...agents.map(({ id, name }) => ({ value: id, label: name }))]}
        onChange={(agent) => onChange({ ...filter, agent })}
      />
      <Select
        showLabel
        label={t("Project", "Projekt")}
        value={filter.project}
        options={[all, ...projects.map(({ id, name }) => ({ value: id, label: name }))]}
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

const RunRow = memo(function RunRow({ task, chosen }: { task: Task; chosen: boolean }) {
  const { agent, project, name } = useTaking(task);
  useMinute();
  const state = stateOf(task);
  return (
    <Row
      chosen={chosen}
      leading={<Face agent={agent} size={30} />}
      title={aboutOf(task)}
      detail={
        <>
          {state && (
            <b className={css.tone} data-tone={state.tone}>
              {state.label} ·{" "}
            </b>
          )}
          {[name, formatAgo(endOf(task)), project?.name].filter(Boolean).join(" · ")}
        </>
      }
      onPress={() => go("work", task.id)}
    />
  );
});

/** Everything that agents have finished, and the way back to what goes on now. */
export function Finished({ chosen }: { chosen: string | undefined }) {
  const [filter, setFilter] = useState(everything);
  const [search, setSearch] = useState("");
  const runs = useFinished(filter, useDeferredValue(search));
  const waiting = useWaitingRuns().length;
  const filtered = search !== "" || Object.values(filter).some(Boolean);
  return (
    <ListPane
      label={t("Finished work", "Hotová práce")}
      head={
        <>
          <SearchField label={t("Search finished work", "Hledat v hotové práci")} value={search} onChange={setSearch} />
          <Filters filter={filter} onChange={setFilter} />
        </>
      }
      above={
        <div className={css.now}>
          <Row
            chosen={chosen === undefined}
            leading={
              <span className={css.sign}>
                <Inbox aria-hidden />
              </span>
            }
            title={t("Now", "Nyní")}
            detail={t("What goes on and what waits for you", "Co se děje a co na vás čeká")}
            trailing={waiting > 0 && <Badge tone="agent">{waiting}</Badge>}
            onPress={() => go("work")}
          />
        </div>
      }
    >
      {runs.length === 0 ? (
        <Nothing
          all={t("Show all", "Zobrazit vše")}
          onAll={filtered ? () => (setSearch(""), setFilter(everything)) : undefined}
        >
          {filtered
            ? t("No finished work fits.", "Žádná hotová práce neodpovídá.")
            : t("Finished work will stand here.", "Tady bude hotová práce.")}
        </Nothing>
      ) : (
        <VirtualList
          rows
          even
          estimate={57}
          label={t("Finished work", "Hotová práce")}
          items={runs}
          identify={({ id }) => id}
          render={(task) => <RunRow task={task} chosen={task.id === chosen} />}
        />
      )}
    </ListPane>
  );
}
