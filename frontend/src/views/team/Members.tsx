import { Users } from "lucide-react";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Avatar } from "../../components/Avatar";
import { Button, IconButton } from "../../components/Button";
import { Status } from "../../components/Status";
import { t } from "../../texts";
import { Hire } from "../gallery/Hire";
import { ModelChoice } from "../accounts/ModelChoice";
import { canJoin, routesOf, teamAccounts } from "./team";
import css from "./team.module.css";
import type { Team } from "./useTeam";

const maxMembers = 3;

/** Switches between one agent and a team that it leads. */
export const TeamButton = ({ team }: { team: Team }) => (
  <IconButton
    icon={Users}
    label={t("With a team", "S týmem")}
    chosen={team.on}
    aria-pressed={team.on}
    onPress={team.toggle}
  />
);

/** Selects a model for each agent that has no account of its own, if several accounts are suitable for a team. */
function Routes({ agents, team }: { agents: Agent[]; team: Team }) {
  const accounts = useWorkspace(({ accounts }) => teamAccounts(accounts));
  return agents.map((agent) => (
    <div key={agent.id} className={css.route}>
      <span>{t("{0} needs a model for this:", "{0} k tomu potřebuje model:", agent.name)}</span>
      <ModelChoice
        bare
        accounts={accounts}
        chosen={team.routes[agent.id] ?? {}}
        automatic={{ label: t("Choose a model", "Vyberte model") }}
        onChange={(route) => team.setRoute(agent.id, route)}
      />
    </div>
  ));
}

/** Selects the agents that work on a message together with the chat's agent. */
export function Members({ team, lead }: { team: Team; lead: Agent }) {
  const { agents, accounts } = useWorkspace(({ agents, accounts }) => ({ agents, accounts }));
  const others = agents.filter((agent) => canJoin(agent, lead, accounts));
  const chosen = others.filter(({ id }) => team.members.includes(id));
  const routes = routesOf(lead, chosen, accounts, {});
  if (teamAccounts(accounts).length === 0)
    return (
      <div className={css.route}>
        <Status>
          {t(
            "A team works with Claude Code, Codex or an agent program. Connect one first.",
            "Tým pracuje s Claude Code, Codexem nebo programem agenta. Nejdřív některý připojte.",
          )}
        </Status>
        <Button size="small" onPress={() => navigate("connections", "accounts")}>
          {t("Go to accounts", "K účtům")}
        </Button>
      </div>
    );
  if (others.length === 0)
    return (
      <Hire
        reason={t(
          "A team needs a second agent that works with Claude Code, Codex or an agent program.",
          "Tým potřebuje druhého agenta, který pracuje s Claude Code, Codexem nebo programem agenta.",
        )}
        suitable={["Theo", "Emma", "Felix"]}
        onHired={(id) => team.choose([id])}
      />
    );
  return (
    <fieldset className={css.members}>
      <legend>{t("{0} leads. Who helps?", "Vede {0}. Kdo pomůže?", lead.name)}</legend>
      <div>
        {others.map((agent, index) => (
          <label key={agent.id} title={agent.role}>
            <input
              type="checkbox"
              autoFocus={index === 0}
              checked={team.members.includes(agent.id)}
              disabled={!team.members.includes(agent.id) && chosen.length === maxMembers}
              onChange={({ target }) =>
                team.choose(target.checked ? [...team.members, agent.id] : team.members.filter((id) => id !== agent.id))
              }
            />
            <Avatar face={agent.avatar} size={30} />
            <span>{agent.name}</span>
          </label>
        ))}
      </div>
      <Routes agents={[lead, ...chosen].filter(({ id }) => routes[id] === null)} team={team} />
    </fieldset>
  );
}
