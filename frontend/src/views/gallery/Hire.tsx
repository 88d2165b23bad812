import { saveRecord, useWorkspace } from "../../bridge/workspace";
import { address } from "../../frame/place";
import { Avatar } from "../../parts/Avatar";
import { Button } from "../../parts/Button";
import { Status } from "../../parts/Status";
import { t } from "../../texts";
import { firstRights } from "../agents/rights";
import css from "./gallery.module.css";
import { type ReadyMade, readyMade } from "./readyMade";

interface Props {
  /** Says what can't be done without an agent. */
  why: string;
  /** Names of the suitable agents in the gallery, the best first. */
  fitting: string[];
  onHired?: (id: string) => unknown;
  /** Like `onHired`, but called at once with a promise, for pages on which the user can continue immediately. */
  onHiring?: (id: Promise<string>) => unknown;
}

/** Returns a function that creates an agent from the gallery and returns its id. */
export function useHiring() {
  const accounts = useWorkspace(({ accounts }) => accounts);
  return async (agent: ReadyMade): Promise<string> => {
    const id = crypto.randomUUID();
    await saveRecord("agents", { ...agent, id, ...firstRights(accounts, agent.permission) });
    return id;
  };
}

/** Offers agents from the gallery where one is needed and there is none. */
export function Hire({ why, fitting, onHired, onHiring }: Props) {
  const agents = useWorkspace(({ agents }) => agents);
  const hire = useHiring();
  const press = async (agent: ReadyMade) => {
    const id = hire(agent);
    onHiring?.(id);
    onHired?.(await id);
  };
  const all = readyMade();
  const offered = fitting
    .flatMap((name) => all.find((agent) => agent.name === name) ?? [])
    .filter(({ name }) => !agents.some((agent) => agent.name === name));
  return (
    <section className={css.hire}>
      <Status>{why}</Status>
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
      <a href={address("agents", "gallery")}>
        {t("Find somebody else in the gallery", "Najít v galerii někoho jiného")}
      </a>
    </section>
  );
}
