import { FolderPlus, MessageCircle, MoreHorizontal, Pencil, Trash2 } from "lucide-react";
import { useMemo, useState } from "react";
import type { Project } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { RemoveRecord } from "../../frame/RemoveRecord";
import { address, go } from "../../frame/place";
import type { ViewProps } from "../../frame/pages";
import { Button, IconButton } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { Menu } from "../../parts/Menu";
import { Page } from "../../parts/Page";
import { ProjectIcon } from "../../parts/ProjectIcon";
import { t } from "../../texts";
import { Editor } from "./Editor";
import css from "./projects.module.css";

function Tile({ project, onRemove }: { project: Project; onRemove: () => void }) {
  const { id, name, icon, folder, instructions } = project;
  return (
    <li className={css.tile}>
      <a href={address("projects", id)}>
        <ProjectIcon icon={icon} name={name} size={44} />
        <div>
          <strong>{name}</strong>
          <p>{instructions || folder || t("No instructions yet", "Zatím bez pokynů")}</p>
        </div>
      </a>
      <Menu
        placement="bottom-end"
        items={[
          { label: t("New chat", "Nový chat"), icon: MessageCircle, onChoose: () => go("chat", "new", "", id) },
          { label: t("Edit", "Upravit"), icon: Pencil, onChoose: () => go("projects", id) },
          null,
          { label: t("Remove", "Odebrat"), icon: Trash2, danger: true, onChoose: onRemove },
        ]}
      >
        <IconButton size="small" icon={MoreHorizontal} label={t("More for {0}", "Další možnosti: {0}", name)} />
      </Menu>
    </li>
  );
}

function Tiles() {
  const projects = useWorkspace(({ projects }) => projects);
  const [leaving, setLeaving] = useState<Project>();
  const add = (
    <Button icon={FolderPlus} tone="main" onPress={() => go("projects", "new")}>
      {t("New project", "Nový projekt")}
    </Button>
  );
  if (projects.length === 0) {
    return (
      <Empty title={t("No project yet", "Zatím žádný projekt")} action={add}>
        {t(
          "A project keeps chats, files and instructions together, so that you need not explain them again.",
          "Projekt drží pohromadě chaty, soubory a pokyny, takže je nemusíte vysvětlovat znovu.",
        )}
      </Empty>
    );
  }
  return (
    <Page wide title={t("Projects", "Projekty")} actions={add}>
      <ul role="list" className={css.tiles}>
        {projects.map((project) => (
          <Tile key={project.id} project={project} onRemove={() => setLeaving(project)} />
        ))}
      </ul>
      {leaving && (
        <RemoveRecord
          kind="projects"
          id={leaving.id}
          name={leaving.name}
          lead={t("Its chats and the files in its folder stay.", "Jeho chaty a soubory ve složce zůstanou.")}
          onClose={() => setLeaving(undefined)}
        />
      )}
    </Page>
  );
}

export default function Projects({ rest: [id] }: ViewProps) {
  const known = useWorkspace(({ projects }) => projects.find((project) => project.id === id));
  const fresh = useMemo<Project>(() => ({ id: crypto.randomUUID(), name: "" }), [id]);
  if (id === "new") return <Editor key={fresh.id} isNew project={fresh} />;
  return known ? <Editor key={known.id} isNew={false} project={known} /> : <Tiles />;
}
