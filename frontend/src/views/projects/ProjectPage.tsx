import { MessageCirclePlus, Pencil } from "lucide-react";
import type { Project } from "../../bridge/records";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { Page, Section } from "../../components/Page";
import { t } from "../../texts";
import { ProjectBoards } from "../boards/ProjectBoards";
import { ProjectContents } from "./ProjectContents";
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
          <Button icon={Pencil} onPress={() => navigate("projects", id, "edit")}>
            {t("Edit", "Upravit")}
          </Button>
          <Button tone="main" icon={MessageCirclePlus} onPress={() => navigate("chat", "new", "", id)}>
            {t("New chat", "Nový chat")}
          </Button>
        </>
      }
    >
      <Section title={t("Chats", "Chaty")}>
        <Chats project={id} />
      </Section>
      <ProjectBoards project={id} />
      <ProjectCard project={id} />
      <Changes project={id} />
      <ProjectContents project={id} folder={folder} />
    </Page>
  );
}
