import { Plus } from "lucide-react";
import { useState } from "react";
import { Badge } from "../components/Badge";
import { Button } from "../components/Button";
import { TextField } from "../components/Field";
import { Problem } from "../components/Page";
import { Row, RowPlaceholder } from "../components/Row";
import { formatAgo, t, useMinuteTick } from "../texts";
import { BrandSymbol } from "../design/BrandSymbol";
import { ProjectIcon } from "./Pictures";
import { Sheet } from "./Sheet";
import css from "./phone.module.css";
import { openView, useRoute } from "./route";
import { createRequestIds } from "./api/computer";
import { type Home, type Project, createProject, useHome } from "./api/home";

function NewProject({ onClose }: { onClose: () => void }) {
  const [name, setName] = useState("");
  const [about, setAbout] = useState("");
  const [requestIdOf] = useState(createRequestIds);
  const [problem, setProblem] = useState<unknown>();
  const create = async () => {
    setProblem(undefined);
    try {
      const project = { name, description: about };
      const { id } = await createProject(project, requestIdOf(project));
      onClose();
      openView({ kind: "project", id });
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <Sheet title={t("New project", "Nový projekt")} onClose={onClose}>
      {problem !== undefined && <Problem problem={problem} />}
      <TextField label={t("Name", "Název")} value={name} maxLength={120} onChange={setName} />
      <TextField label={t("What is it about?", "O čem bude?")} value={about} onChange={setAbout} />
      <Button tone="main" size="large" disabled={!name.trim()} onPress={create}>
        {t("Create project", "Vytvořit projekt")}
      </Button>
    </Sheet>
  );
}

/** Returns which agent of the project waits for the user or is working, or else the names of all. */
export function describeWork(home: Home, { agents }: Project): string {
  const members = home.agents.filter(({ id }) => agents.includes(id));
  const waits = members.find(({ status }) => status === "waiting");
  const works = members.find(({ status }) => status === "busy");
  if (waits) return t("{0} asks you", "{0} se vás ptá", waits.name);
  if (works) return t("{0} is working", "{0} pracuje", works.name);
  return members.map(({ name }) => name).join(", ");
}

function trailing(home: Home, { agents, lastAt }: Project) {
  const states = home.agents.filter(({ id }) => agents.includes(id)).map(({ status }) => status);
  if (states.includes("waiting")) return <Badge tone="agent">{t("asks you", "ptá se")}</Badge>;
  if (states.includes("busy")) return <BrandSymbol size={20} working />;
  return lastAt > 0 && formatAgo(lastAt);
}

export function Projects() {
  useMinuteTick();
  const home = useHome(({ home }) => home);
  const { opened } = useRoute();
  const [isCreating, setCreating] = useState(false);
  const projects = [...(home?.projects ?? [])].sort((left, right) => right.lastAt - left.lastAt);
  return (
    <div className={css.scroll}>
      <div className={css.atBottom}>
        <h1>{t("Projects", "Projekty")}</h1>
        {!home && Array.from({ length: 4 }, (_, index) => <RowPlaceholder key={index} />)}
        {home &&
          projects.map((project) => (
            <Row
              key={project.id}
              leading={<ProjectIcon project={project} />}
              title={project.name}
              detail={describeWork(home, project) || project.brief}
              trailing={trailing(home, project)}
              chosen={opened?.kind === "project" && opened.id === project.id}
              onPress={() => openView({ kind: "project", id: project.id })}
            />
          ))}
        {home && (
          <Button tone="quiet" icon={Plus} onPress={() => setCreating(true)}>
            {t("New project", "Nový projekt")}
          </Button>
        )}
      </div>
      {isCreating && <NewProject onClose={() => setCreating(false)} />}
    </div>
  );
}
