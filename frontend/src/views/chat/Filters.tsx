import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Select } from "../../components/Menu";
import { FilterButton } from "../../components/Pane";
import { agentOption, projectOption } from "../../components/options";
import { t } from "../../texts";
import type { Filter } from "./list";

interface Props {
  filter: Filter;
  onChange: (filter: Filter) => unknown;
}

export function Filters({ filter, onChange }: Props) {
  const { agents, projects, accounts } = useWorkspace(({ agents, projects, accounts }) => ({
    agents,
    projects,
    accounts,
  }));
  const { query, ...chosen } = filter;
  const active = Object.values(chosen).some(Boolean);
  const all = { value: "", label: t("All", "Všechny") };
  const times = [
    { value: "", label: t("Any time", "Kdykoli") },
    { value: "7", label: t("Last 7 days", "Posledních 7 dní") },
    { value: "31", label: t("Last month", "Poslední měsíc") },
    { value: "365", label: t("Last year", "Poslední rok") },
  ];
  return (
    <FilterButton active={active}>
      <Select
        showLabel
        label={t("Agent", "Agent")}
        value={filter.agent ?? ""}
        options={[all, ...agents.map(agentOption)]}
        onChange={(agent) => onChange({ ...filter, agent })}
      />
      <Select
        showLabel
        label={t("Project", "Projekt")}
        value={filter.unfiled ? "none" : (filter.project ?? "")}
        options={[all, ...projects.map(projectOption), { value: "none", label: t("None", "Žádný") }]}
        onChange={(project) =>
          onChange({ ...filter, project: project === "none" ? "" : project, unfiled: project === "none" })
        }
      />
      <Select
        showLabel
        label={t("Account", "Účet")}
        value={filter.account ?? ""}
        options={[all, ...accounts.map(({ id, alias }) => ({ value: id, label: alias }))]}
        onChange={(account) => onChange({ ...filter, account })}
      />
      <Select
        showLabel
        label={t("Started", "Začátek")}
        value={filter.days ?? ""}
        options={times}
        onChange={(days) => onChange({ ...filter, days })}
      />
      <Toggle
        label={t("Archived chats", "Archivované chaty")}
        checked={filter.archived ?? false}
        onChange={(archived) => onChange({ ...filter, archived })}
      />
      {active && (
        <Button size="small" onPress={() => onChange({ query })}>
          {t("Show all chats", "Zobrazit všechny chaty")}
        </Button>
      )}
    </FilterButton>
  );
}
