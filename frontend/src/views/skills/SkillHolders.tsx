import { useState } from "react";
import type { Agent } from "../../bridge/records";
import { useStore } from "../../bridge/store";
import { useWorkspace } from "../../bridge/workspace";
import { Avatar } from "../../components/Avatar";
import { Button } from "../../components/Button";
import { Select } from "../../components/Menu";
import { Card, CardRow } from "../../components/Page";
import { notify } from "../../components/Toast";
import { projectOption } from "../../components/options";
import { t } from "../../texts";
import { selectedAgent } from "./skills";
import css from "./skills.module.css";

interface Holder {
  agent: Agent;
  detail?: string;
  /** Updates the agent's version. Set if the user has read a newer one. */
  update?: () => Promise<unknown>;
  remove: () => Promise<unknown>;
}

interface Props {
  holders: Holder[];
  /** Agents that can get it. */
  others: Agent[];
  /** Describes what the chosen agent would get. */
  describeGrant: (agent: Agent) => string;
  /** Asks for the project as well. */
  inProjects?: boolean;
  /** Shown instead of the choice if no agent can get it. */
  noAgents: string;
  onAssign: (agent: Agent, projectId: string) => Promise<unknown>;
}

/** The agents that have a skill, and a form for giving it to another one. */
export function SkillHolders({ holders, others, describeGrant, inProjects, noAgents, onAssign }: Props) {
  const projects = useWorkspace(({ projects }) => projects);
  const chosen = useStore(selectedAgent);
  const [project, setProject] = useState("");
  const agent = others.find(({ id }) => id === chosen) ?? others[0];
  return (
    <div className={css.holders}>
      {agent ? (
        <>
          <div className={css.choices}>
            <Select
              showLabel
              label={t("Give it to", "Dát agentovi")}
              value={agent.id}
              options={others.map(({ id, name, role }) => ({ value: id, label: name, hint: role }))}
              onChange={selectedAgent.set}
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
                await onAssign(agent, project);
                notify(t("{0} will have it from the next task", "{0} to má od dalšího úkolu", agent.name));
              }}
            >
              {t("Give", "Dát")}
            </Button>
          </div>
          <p>{describeGrant(agent)}</p>
        </>
      ) : (
        holders.length === 0 && <p>{noAgents}</p>
      )}
      {holders.length > 0 && (
        <Card>
          {holders.map(({ agent, detail, update, remove }, index) => (
            <CardRow key={index} leading={<Avatar face={agent.avatar} size={32} />} title={agent.name} detail={detail}>
              {update && (
                <Button size="small" onPress={update}>
                  {t("Give the new version", "Dát novou verzi")}
                </Button>
              )}
              <Button
                size="small"
                aria-label={t("Remove from {0}", "Odebrat agentovi {0}", agent.name)}
                onPress={remove}
              >
                {t("Remove", "Odebrat")}
              </Button>
            </CardRow>
          ))}
        </Card>
      )}
    </div>
  );
}
