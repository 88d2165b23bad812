import { saveRecord, useWorkspace } from "../../bridge/workspace";
import { linkTo } from "../../frame/route";
import { Avatar } from "../../components/Avatar";
import { Button } from "../../components/Button";
import { Status } from "../../components/Status";
import { t } from "../../texts";
import { defaultRights } from "../agents/rights";
import css from "./gallery.module.css";
import { type PresetAgent, presetAgents } from "./presetAgents";

interface Props {
  /** Says what can't be done without an agent. */
  reason: string;
  /** Names of the suitable agents in the gallery, the best first. */
  suitable: string[];
  onHired?: (id: string) => unknown;
  /** Like `onHired`, but called at once with a promise, for pages on which the user can continue immediately. */
  onHiring?: (id: Promise<string>) => unknown;
}

/** Returns a function that creates an agent from the gallery and returns its id. */
export function useHireAgent() {
  const accounts = useWorkspace(({ accounts }) => accounts);
  return async (agent: PresetAgent): Promise<string> => {
    const id = crypto.randomUUID();
    await saveRecord("agents", { ...agent, id, ...defaultRights(accounts, agent.permission) });
    return id;
  };
}

/** Offers agents from the gallery where one is needed and there is none. */
export function Hire({ reason, suitable, onHired, onHiring }: Props) {
  const agents = useWorkspace(({ agents }) => agents);
  const hire = useHireAgent();
  const press = async (agent: PresetAgent) => {
    const id = hire(agent);
    onHiring?.(id);
    onHired?.(await id);
  };
  const all = presetAgents();
  const offered = suitable
    .flatMap((name) => all.find((agent) => agent.name === name) ?? [])
    .filter(({ name }) => !agents.some((agent) => agent.name === name));
  return (
    <section className={css.hire}>
      <Status>{reason}</Status>
      <ul role="list">
        {offered.map((agent) => (
          <li key={agent.name}>
            <Avatar face={agent.avatar} size={30} />
            <div>
              <strong>{agent.name}</strong>
              <small>{agent.role}</small>
            </div>
            <Button
              size="small"
              tone={agent === offered[0] ? "main" : undefined}
              aria-label={t("Hire {0}", "Najmout: {0}", agent.name)}
              onPress={() => press(agent)}
            >
              {t("Hire", "Najmout")}
            </Button>
          </li>
        ))}
      </ul>
      <a href={linkTo("agents", "gallery")}>
        {t("Find somebody else in the gallery", "Najít v galerii někoho jiného")}
      </a>
    </section>
  );
}
