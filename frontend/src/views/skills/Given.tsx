import { useState } from "react";
import type { Agent } from "../../bridge/records";
import { useStore } from "../../bridge/store";
import { useWorkspace } from "../../bridge/workspace";
import { Avatar } from "../../parts/Avatar";
import { Button } from "../../parts/Button";
import { Select } from "../../parts/Menu";
import { Card, Entry } from "../../parts/Page";
import { notify } from "../../parts/Toast";
import { projectOption } from "../../parts/options";
import { t } from "../../texts";
import { taker } from "./setup";
import css from "./skills.module.css";

interface Holder {
  agent: Agent;
  detail?: string;
  /** Updates the agent's version. Set if the user has read a newer one. */
  renew?: () => Promise<unknown>;
  takeAway: () => Promise<unknown>;
}

interface Props {
  holders: Holder[];
  /** Agents that can get it. */
  others: Agent[];
  /** Describes what the chosen agent would get. */
  what: (agent: Agent) => string;
  /** Asks for the project as well. */
  inProjects?: boolean;
  /** Shown instead of the choice if no agent can get it. */
  nobody: string;
  onGive: (agent: Agent, projectId: string) => Promise<unknown>;
}

/** The agents that have a skill, and a form for giving it to another one. */
export function Given({ holders, others, what, inProjects, nobody, onGive }: Props) {
  const projects = useWorkspace(({ projects }) => projects);
  const chosen = useStore(taker);
  const [project, setProject] = useState("");
  const agent = others.find(({ id }) => id === chosen) ?? others[0];
  return (
    <div className={css.given}>
      {agent ? (
        <>
          <div className={css.choices}>
            <Select
              showLabel
              label={t("Give it to", "Dát agentovi")}
              value={agent.id}
              options={others.map(({ id, name, role }) => ({ value: id, label: name, hint: role }))}
              onChange={taker.set}
            />
            {inProjects && projects.length > 0 && (
              <Select
                showLabel
                label={t("Where", "Kde")}
                value={project}
                options={[
                  { value: "", label: t("In all its chats", "Ve všech jeho chatech") },
                  ...projects.map(projectOption),
                ]}
                onChange={setProject}
              />
            )}
            <Button
              tone="main"
              onPress={async () => {
                await onGive(agent, project);
                notify(t("{0} will have it from the next task", "{0} to má od dalšího úkolu", agent.name));
              }}
            >
              {t("Give", "Dát")}
            </Button>
          </div>
          <p>{what(agent)}</p>
        </>
      ) : (
        holders.length === 0 && <p>{nobody}</p>
      )}
      {holders.length > 0 && (
        <Card>
          {holders.map(({ agent, detail, renew, takeAway }, index) => (
            <Entry key={index} leading={<Avatar face={agent.avatar} size={32} />} title={agent.name} detail={detail}>
              {renew && (
                <Button size="small" onPress={renew}>
                  {t("Give the new version", "Dát novou verzi")}
                </Button>
              )}
              <Button
                size="small"
                aria-label={t("Remove from {0}", "Odebrat agentovi {0}", agent.name)}
                onPress={takeAway}
              >
                {t("Remove", "Odebrat")}
              </Button>
            </Entry>
          ))}
        </Card>
      )}
    </div>
  );
}
