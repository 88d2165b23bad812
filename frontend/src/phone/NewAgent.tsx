import { useState } from "react";
import { Button } from "../parts/Button";
import { Choices } from "../parts/Choice";
import { TextField } from "../parts/Field";
import { Problem } from "../parts/Page";
import { type Permission, type Possible, allRights } from "../parts/asking";
import { t } from "../texts";
import { Head } from "./Head";
import { Face } from "./Pictures";
import { Choice } from "./Preferences";
import css from "./phone.module.css";
import { openInstead } from "./place";
import { nameWishes } from "./talk/computer";
import { createAgent, createProject, homeNow, useHome } from "./talk/home";

/** Returns a random face, if possible one that no agent has yet. */
function freshFace(): string {
  const { avatars = [], agents = [] } = homeNow() ?? {};
  const free = avatars.filter(({ id }) => !agents.some(({ avatar }) => avatar.includes(`/${id}-`)));
  const choice = free.length > 0 ? free : avatars;
  return choice[Math.floor(Math.random() * choice.length)]?.id ?? "";
}

function rights(possible: readonly Possible[]) {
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
  const [face, setFace] = useState(freshFace);
  const [name, setName] = useState("");
  const [role, setRole] = useState("");
  const [chosen, setChosen] = useState(project);
  const [wanted, setPermission] = useState<Permission>("ask");
  // Without an agent program, agents only answer.
  const permission = possible.length > 0 ? wanted : "read-only";
  const [nameOf] = useState(nameWishes);
  const [problem, setProblem] = useState<unknown>();
  const projectId = chosen ?? projects[0]?.id;
  const create = async () => {
    setProblem(undefined);
    try {
      // An agent needs a project. If there is none, the first one is created with it.
      const first = { name: t("My project", "Můj projekt"), description: "" };
      const home = projectId ?? (await createProject(first, nameOf(first))).id;
      const agent = { name, role, projectId: home, permission, avatar: face };
      const { id } = await createAgent(agent, nameOf(agent));
      openInstead({ kind: "chat", agent: id });
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <>
      <Head title={t("New agent", "Nový agent")} />
      <div className={css.scroll}>
        <form className={css.form} onSubmit={(event) => event.preventDefault()}>
          <button
            type="button"
            className={css.portrait}
            aria-label={t("Another face", "Jiná tvář")}
            onClick={() => setFace(freshFace())}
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
            <Choice
              label={t("Project", "Projekt")}
              value={projectId!}
              options={projects.map(({ id, name }) => [id, name])}
              onChange={setChosen}
            />
          )}
          <Choices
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
