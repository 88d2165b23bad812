import { call } from "../../bridge/call";
import type { Agent } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { Toggle } from "../../components/Choice";
import { Card, CardRow, Problem } from "../../components/Page";
import { t } from "../../texts";

declare module "../../bridge/commands" {
  interface Results {
    /** "name@marketplace" of each plugin that is enabled in the user's Claude Code. */
    personal_plugins: string[];
  }
}

interface Props {
  agent: Agent;
  onChange: (change: Partial<Agent>) => void;
}

const switches = (): [tool: string, label: string][] => [
  ["web", t("Searches and reads the web", "Hledá na webu a čte stránky")],
  ["shell", t("Runs commands", "Spouští příkazy")],
  ["edit", t("Changes files", "Mění soubory")],
  ["browser", t("Uses its own browser", "Používá vlastní prohlížeč")],
  ["delegate", t("Asks other agents for help", "Žádá o pomoc jiné agenty")],
];

/** Switches for the tools of an agent that may leave its folder. */
export function Tools({ agent, onChange }: Props) {
  return (
    <Card>
      <CardRow title={t("What it works with", "S čím pracuje")} />
      {switches().map(([tool, label]) => (
        <Toggle
          key={tool}
          label={label}
          checked={agent.tools?.[tool] ?? true}
          onChange={(on) => onChange({ tools: { ...agent.tools, [tool]: on } })}
        />
      ))}
    </Card>
  );
}

/** Selects which of the user's plugins the agent uses. By default, it uses all of them. */
export function Plugins({ agent, onChange }: Props) {
  const { value: installed, problem, reload } = useAsync(() => call("personal_plugins"), []);
  if (problem !== undefined) return <Problem problem={problem} onRetry={reload} />;
  if (!installed) return null;
  const chosen = agent.plugins ?? installed;
  const all = [...new Set([...installed, ...chosen])];
  if (all.length === 0) return null;
  return (
    <Card>
      <CardRow title={t("Which of your plugins it uses", "Vaše pluginy, které používá")} />
      {all.map((plugin) => (
        <Toggle
          key={plugin}
          label={plugin.split("@")[0]!}
          checked={chosen.includes(plugin)}
          onChange={(on) => {
            const next = on ? [...chosen, plugin] : chosen.filter((one) => one !== plugin);
            onChange({ plugins: installed.every((one) => next.includes(one)) ? null : next });
          }}
        />
      ))}
    </Card>
  );
}
