import { MessageCirclePlus, Pencil } from "lucide-react";
import type { Project } from "../../bridge/records";
import { go } from "../../frame/place";
import { Button } from "../../parts/Button";
import { Page, Section } from "../../parts/Page";
import { t } from "../../texts";
import { BoardsOfProject } from "../boards/OfProject";
import { Belongings } from "./Belongings";
import { Changes } from "./Changes";
import { Chats } from "./Chats";
import { ProjectCard } from "./ProjectCard";

/** Page of a project: its chats come first, then what was changed, and its files. */
export function ProjectPage({ project: { id, name, folder } }: { project: Project }) {
  return (
    <Page
      title={name}
      actions={
        <>
          <Button icon={Pencil} onPress={() => go("projects", id, "edit")}>
            {t("Edit", "Upravit")}
          </Button>
          <Button tone="main" icon={MessageCirclePlus} onPress={() => go("chat", "new", "", id)}>
            {t("New chat", "Nový chat")}
          </Button>
        </>
      }
    >
      <Section title={t("Chats", "Chaty")}>
        <Chats project={id} />
      </Section>
      <BoardsOfProject project={id} />
      <ProjectCard project={id} />
      <Changes project={id} />
      <Belongings project={id} folder={folder} />
    </Page>
  );
}
