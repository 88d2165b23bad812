import { useState } from "react";
import { Button } from "../components/Button";
import { RadioGroup } from "../components/Choice";
import { TextField } from "../components/Field";
import { Problem } from "../components/Page";
import { type Permission, type PossibleAccount, allRights } from "../components/rights";
import { t } from "../texts";
import { ViewHeader } from "./ViewHeader";
import { Face } from "./Pictures";
import { Select } from "./Preferences";
import css from "./phone.module.css";
import { replaceView } from "./route";
import { createRequestIds } from "./api/computer";
import { createAgent, createProject, currentHome, useHome } from "./api/home";

/** Returns a random face, if possible one that no agent has yet. */
function unusedFace(): string {
  const { avatars = [], agents = [] } = currentHome() ?? {};
  const free = avatars.filter(({ id }) => !agents.some(({ avatar }) => avatar.includes(`/${id}-`)));
  const choice = free.length > 0 ? free : avatars;
  return choice[Math.floor(Math.random() * choice.length)]?.id ?? "";
}

function rights(possible: readonly PossibleAccount[]) {
  const [answers, ...more] = allRights(possible);
  if (possible.length > 0) return [answers!, ...more.filter(({ value }) => value !== "work")];
  const hint = t(
    "To let it do more, connect an agent program at your computer.",
    "Aby mohl víc, připojte na počítači program agenta.",
  );
  return [{ ...answers!, hint }];
}

export function NewAgent({ project }: { project?: string }) {
  const projects = useHome(({ home }) => home?.projects ?? []);
  const possible = useHome(({ home }) => home?.accountsForAsking ?? []);
  const [face, setFace] = useState(unusedFace);
  const [name, setName] = useState("");
  const [role, setRole] = useState("");
  const [chosen, setChosen] = useState(project);
  const [chosenPermission, setPermission] = useState<Permission>("ask");
  // Without an agent program, agents only answer.
  const permission = possible.length > 0 ? chosenPermission : "read-only";
  const [requestIdOf] = useState(createRequestIds);
  const [problem, setProblem] = useState<unknown>();
  const projectId = chosen ?? projects[0]?.id;
  const create = async () => {
    setProblem(undefined);
    try {
      // An agent needs a project. If there is none, the first one is created with it.
      const first = { name: t("My project", "Můj projekt"), description: "" };
      const agentProject = projectId ?? (await createProject(first, requestIdOf(first))).id;
      const agent = { name, role, projectId: agentProject, permission, avatar: face };
      const { id } = await createAgent(agent, requestIdOf(agent));
      replaceView({ kind: "chat", agent: id });
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <>
      <ViewHeader title={t("New agent", "Nový agent")} />
      <div className={css.scroll}>
        <form className={css.form} onSubmit={(event) => event.preventDefault()}>
          <button
            type="button"
            className={css.portrait}
            aria-label={t("Another face", "Jiná tvář")}
            onClick={() => setFace(unusedFace())}
          >
            <Face agent={{ avatar: `/avatars/${face}-static.svg` }} size={96} />
          </button>
          <TextField label={t("Name", "Název")} value={name} maxLength={120} autoComplete="off" onChange={setName} />
          <TextField
            label={t("What does it do?", "Co má na starosti?")}
            value={role}
            maxLength={200}
            onChange={setRole}
          />
          {projects.length > 0 && (
            <Select
              label={t("Project", "Projekt")}
              value={projectId!}
              options={projects.map(({ id, name }) => [id, name])}
              onChange={setChosen}
            />
          )}
          <RadioGroup
            label={t("What it may do", "Co smí")}
            value={permission}
            shape="cards"
            onChange={setPermission}
            options={rights(possible)}
          />
        </form>
      </div>
      {problem !== undefined && <Problem problem={problem} />}
      <div className={css.decision}>
        <Button tone="main" size="large" disabled={!name.trim()} onPress={create}>
          {t("Create the agent", "Vytvořit agenta")}
        </Button>
      </div>
    </>
  );
}
