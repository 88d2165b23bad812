import { FolderPlus, Layers, MessageCircle, MoreHorizontal, Pencil, Trash2 } from "lucide-react";
import { useMemo, useState } from "react";
import { type Project, nameOf } from "../../bridge/records";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { address, go } from "../../frame/place";
import type { ViewProps } from "../../frame/page";
import { Button, IconButton } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { Menu } from "../../parts/Menu";
import { SearchField } from "../../parts/Field";
import { Page } from "../../parts/Page";
import { Nothing } from "../../parts/Pane";
import { ProjectIcon } from "../../parts/ProjectIcon";
import { counted, formatAgo, t, useMinute } from "../../texts";
import { finder } from "../../texts/plain";
import { AllFiles } from "./AllFiles";
import { Belongings } from "./Belongings";
import { Editor } from "./Editor";
import { ProjectCard } from "./ProjectCard";
import { ProjectPage } from "./ProjectPage";
import { RemoveProject } from "./RemoveProject";
import { everybody } from "./documents";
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
    nameOf({ title: lastTitle }),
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
      <a href={address("projects", id)}>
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
          { label: t("New chat", "Nový chat"), icon: MessageCircle, onChoose: () => go("chat", "new", "", id) },
          { label: t("Edit", "Upravit"), icon: Pencil, onChoose: () => go("projects", id, "edit") },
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
const few = 8;

function Tiles() {
  const projects = useWorkspace(({ projects }) => projects);
  const { value: overview, problem } = useAnswer(() => workspaceCall("activityOverview", {}), []);
  const [search, setSearch] = useState("");
  const [leaving, setLeaving] = useState<Project>();
  useMinute();
  const add = (
    <Button icon={FolderPlus} tone="main" onPress={() => go("projects", "new")}>
      {t("New project", "Nový projekt")}
    </Button>
  );
  if (projects.length === 0) {
    return (
      <Empty
        title={t("No project yet", "Zatím žádný projekt")}
        action={
          <>
            {add}
            <Button onPress={() => go("projects", everybody)}>{forAll()}</Button>
          </>
        }
      >
        {t(
          "A project keeps chats, files and instructions together, so you don't have to explain everything again.",
          "Projekt drží pohromadě chaty, soubory a pokyny, takže je nemusíte vysvětlovat znovu.",
        )}
      </Empty>
    );
  }
  const wanted = search.trim();
  const isFound = finder(wanted);
  const lastUse = ({ id }: Project) => overview?.projects[id]?.lastActivity ?? 0;
  const shown = projects
    .filter(({ name, instructions, folder }) => isFound([name, instructions, folder].join(" ")))
    .sort((left, right) => lastUse(right) - lastUse(left));
  const isKnown = overview !== undefined || problem !== undefined; // tiles must not move under the pointer
  return (
    <Page wide title={t("Projects", "Projekty")} actions={add}>
      {projects.length > few && (
        <div className={css.search}>
          <SearchField label={t("Find a project", "Najít projekt")} value={search} onChange={setSearch} />
        </div>
      )}
      {wanted && shown.length === 0 && (
        <Nothing all={t("Show all", "Zobrazit vše")} onAll={() => setSearch("")}>
          {t("No matching projects.", "Žádný projekt neodpovídá.")}
        </Nothing>
      )}
      <ul role="list" className={css.tiles}>
        {!wanted && (
          <li className={css.tile}>
            <a href={address("projects", everybody)}>
              <span className={css.forAll}>
                <Layers aria-hidden />
              </span>
              <div>
                <strong>{forAll()}</strong>
                <p>{aboutAll()}</p>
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
              onRemove={() => setLeaving(project)}
            />
          ))}
      </ul>
      {leaving && <RemoveProject project={leaving} onClose={() => setLeaving(undefined)} />}
    </Page>
  );
}

/** Name of the page for what serves every project, and for files that belong to none. */
const forAll = () => t("For all projects", "Pro všechny projekty");
const aboutAll = () =>
  t(
    "Documents and notes that every agent knows, and files without a project",
    "Dokumenty a poznámky, které zná každý agent, a soubory bez projektu",
  );

function ForAll() {
  return (
    <Page title={forAll()} lead={aboutAll()}>
      <ProjectCard project="" />
      <Belongings project="" />
    </Page>
  );
}

export default function Projects({ rest: [id, part, place, ...way] }: ViewProps) {
  const known = useWorkspace(({ projects }) => projects.find((project) => project.id === id));
  const fresh = useMemo<Project>(() => ({ id: crypto.randomUUID(), name: "" }), [id]);
  if (id === "new") return <Editor key={fresh.id} isNew project={fresh} />;
  if (part === "files" && (known || id === everybody)) {
    const project = known?.id ?? "";
    // The top levels of a project's two folders are shown as one list.
    const shown = isPlace(place) && (way.length > 0 || place === "chats") ? place : "all";
    return (
      <AllFiles
        key={[project, shown, ...way].join("/")}
        project={project}
        name={known?.name ?? forAll()}
        place={shown}
        way={way}
      />
    );
  }
  if (id === everybody) return <ForAll />;
  if (!known) return <Tiles />;
  return part === "edit" ? (
    <Editor key={known.id} isNew={false} project={known} />
  ) : (
    <ProjectPage key={known.id} project={known} />
  );
}
