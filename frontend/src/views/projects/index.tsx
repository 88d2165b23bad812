import { FolderPlus, Layers, MessageCircle, MoreHorizontal, Pencil, Trash2 } from "lucide-react";
import { useMemo, useState } from "react";
import { type Project, chatTitle } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { linkTo, navigate } from "../../frame/route";
import type { ViewProps } from "../../frame/page";
import { Button, IconButton } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Menu } from "../../components/Menu";
import { SearchField } from "../../components/Field";
import { Page } from "../../components/Page";
import { NoResults } from "../../components/Pane";
import { ProjectIcon } from "../../components/ProjectIcon";
import { counted, formatAgo, t, useMinuteTick } from "../../texts";
import { createMatcher } from "../../texts/textSearch";
import { AllFiles } from "./AllFiles";
import { ProjectContents } from "./ProjectContents";
import { Editor } from "./Editor";
import { ProjectCard } from "./ProjectCard";
import { ProjectPage } from "./ProjectPage";
import { RemoveProject } from "./RemoveProject";
import { noProject } from "./documents";
import { isPlace } from "./files";
import css from "./projects.module.css";

/** Summary of a project's chats. */
interface Overview {
  conversations: number;
  lastActivity: number | null;
  lastTitle: string;
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    activityOverview: { payload: object; result: { projects: Record<string, Overview> } };
  }
}

const chatsText = ({ conversations, lastActivity, lastTitle }: Overview) =>
  [
    counted(conversations, ["{0} chat", "{0} chats"], ["{0} chat", "{0} chaty", "{0} chatů"]),
    lastActivity && formatAgo(lastActivity),
    chatTitle({ title: lastTitle }),
  ]
    .filter(Boolean)
    .join(" · ");

interface TileProps {
  project: Project;
  overview?: Overview;
  onRemove: () => void;
}

function Tile({ project, overview, onRemove }: TileProps) {
  const { id, name, icon, folder, instructions } = project;
  return (
    <li className={css.tile}>
      <a href={linkTo("projects", id)}>
        <ProjectIcon icon={icon} name={name} size={44} />
        <div>
          <strong className="two-lines">{name}</strong>
          <p>{instructions || folder?.replaceAll("/", "/\u200b") || t("No instructions yet", "Zatím bez pokynů")}</p>
          {overview && <small>{chatsText(overview)}</small>}
        </div>
      </a>
      <Menu
        placement="bottom-end"
        items={[
          { label: t("New chat", "Nový chat"), icon: MessageCircle, onChoose: () => navigate("chat", "new", "", id) },
          { label: t("Edit", "Upravit"), icon: Pencil, onChoose: () => navigate("projects", id, "edit") },
          null,
          { label: t("Remove", "Odebrat"), icon: Trash2, danger: true, onChoose: onRemove },
        ]}
      >
        <IconButton size="small" icon={MoreHorizontal} label={t("More for {0}", "Další možnosti: {0}", name)} />
      </Menu>
    </li>
  );
}

/** Number of projects up to which no search field is needed. */
const maxWithoutSearch = 8;

function Tiles() {
  const projects = useWorkspace(({ projects }) => projects);
  const { value: overview, problem } = useAsync(() => workspaceCall("activityOverview", {}), []);
  const [search, setSearch] = useState("");
  const [removing, setRemoving] = useState<Project>();
  useMinuteTick();
  const add = (
    <Button icon={FolderPlus} tone="main" onPress={() => navigate("projects", "new")}>
      {t("New project", "Nový projekt")}
    </Button>
  );
  if (projects.length === 0) {
    return (
      <EmptyState
        title={t("No project yet", "Zatím žádný projekt")}
        action={
          <>
            {add}
            <Button onPress={() => navigate("projects", noProject)}>{sharedPageTitle()}</Button>
          </>
        }
      >
        {t(
          "A project keeps chats, files and instructions together, so you don't have to explain everything again.",
          "Projekt drží pohromadě chaty, soubory a pokyny, takže je nemusíte vysvětlovat znovu.",
        )}
      </EmptyState>
    );
  }
  const query = search.trim();
  const isFound = createMatcher(query);
  const lastUse = ({ id }: Project) => overview?.projects[id]?.lastActivity ?? 0;
  const shown = projects
    .filter(({ name, instructions, folder }) => isFound([name, instructions, folder].join(" ")))
    .sort((left, right) => lastUse(right) - lastUse(left));
  const isKnown = overview !== undefined || problem !== undefined; // tiles must not move under the pointer
  return (
    <Page wide title={t("Projects", "Projekty")} actions={add}>
      {projects.length > maxWithoutSearch && (
        <div className={css.search}>
          <SearchField label={t("Find a project", "Najít projekt")} value={search} onChange={setSearch} />
        </div>
      )}
      {query && shown.length === 0 && (
        <NoResults all={t("Show all", "Zobrazit vše")} onAll={() => setSearch("")}>
          {t("No matching projects.", "Žádný projekt neodpovídá.")}
        </NoResults>
      )}
      <ul role="list" className={css.tiles}>
        {!query && (
          <li className={css.tile}>
            <a href={linkTo("projects", noProject)}>
              <span className={css.forAll}>
                <Layers aria-hidden />
              </span>
              <div>
                <strong>{sharedPageTitle()}</strong>
                <p>{sharedPageLead()}</p>
              </div>
            </a>
          </li>
        )}
        {isKnown &&
          shown.map((project) => (
            <Tile
              key={project.id}
              project={project}
              overview={overview?.projects[project.id]}
              onRemove={() => setRemoving(project)}
            />
          ))}
      </ul>
      {removing && <RemoveProject project={removing} onClose={() => setRemoving(undefined)} />}
    </Page>
  );
}

/** Name of the page for what serves every project, and for files that belong to none. */
const sharedPageTitle = () => t("For all projects", "Pro všechny projekty");
const sharedPageLead = () =>
  t(
    "Documents and notes that every agent knows, and files without a project",
    "Dokumenty a poznámky, které zná každý agent, a soubory bez projektu",
  );

function SharedPage() {
  return (
    <Page title={sharedPageTitle()} lead={sharedPageLead()}>
      <ProjectCard project="" />
      <ProjectContents project="" />
    </Page>
  );
}

export default function Projects({ rest: [id, part, place, ...folderPath] }: ViewProps) {
  const known = useWorkspace(({ projects }) => projects.find((project) => project.id === id));
  const newProject = useMemo<Project>(() => ({ id: crypto.randomUUID(), name: "" }), [id]);
  if (id === "new") return <Editor key={newProject.id} isNew project={newProject} />;
  if (part === "files" && (known || id === noProject)) {
    const project = known?.id ?? "";
    // The top levels of a project's two folders are shown as one list.
    const shown = isPlace(place) && (folderPath.length > 0 || place === "chats") ? place : "all";
    return (
      <AllFiles
        key={[project, shown, ...folderPath].join("/")}
        project={project}
        name={known?.name ?? sharedPageTitle()}
        place={shown}
        folderPath={folderPath}
      />
    );
  }
  if (id === noProject) return <SharedPage />;
  if (!known) return <Tiles />;
  return part === "edit" ? (
    <Editor key={known.id} isNew={false} project={known} />
  ) : (
    <ProjectPage key={known.id} project={known} />
  );
}
