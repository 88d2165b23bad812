import { type ReactNode, useState } from "react";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Select } from "../../components/Menu";
import { CardRow, Problem } from "../../components/Page";
import { projectOption } from "../../components/options";
import { t } from "../../texts";
import css from "./import.module.css";

/** Option for the project into which the other chats go. */
const sameAsOthers = "-";

interface Props {
  job: string;
  count: number;
}

function List({ job, count }: Props) {
  const projects = useWorkspace(({ projects }) => projects);
  const [pages, setPages] = useState(1);
  const chats = useAsync(async () => {
    const offsets = Array.from({ length: pages }, (_, page) => page * 20);
    const parts = await Promise.all(
      offsets.map((offset) => workspaceCall("preview", { id: job, offset, titles: true })),
    );
    return parts.flatMap(({ samples }) => samples);
  }, [job, pages]);
  const move = async (conversationId: string, projectId: string | null) => {
    await workspaceCall("mapImport", { id: job, conversationId, projectId });
    await chats.reload();
  };
  return (
    <div className={css.sessions}>
      {chats.problem !== undefined && <Problem problem={chats.problem} onRetry={chats.reload} />}
      {chats.value?.map(({ id, title, project }) => (
        <CardRow key={id} title={title}>
          <Select
            bare
            label={title}
            value={project ?? sameAsOthers}
            options={[
              { value: sameAsOthers, label: t("Like the others", "Jako ostatní") },
              { value: "", label: t("None", "Žádný") },
              ...projects.map(projectOption),
            ]}
            onChange={(chosen) => move(id, chosen === sameAsOthers ? null : chosen)}
          />
        </CardRow>
      ))}
      {pages * 20 < count && (
        <Button tone="quiet" onPress={() => setPages(pages + 1)}>
          {t("Show more", "Zobrazit další")}
        </Button>
      )}
    </div>
  );
}

/** Selects projects for individual chats, as exports can mix them. Shows `children` until the list is open. */
export function ChatProjects({ children, ...props }: Props & { children: ReactNode }) {
  const [isOpen, setOpen] = useState(false);
  return (
    <div className={css.more}>
      {!isOpen && children}
      <div>
        <Button size="small" tone="quiet" aria-expanded={isOpen} onPress={() => setOpen(!isOpen)}>
          {t("Choose a project for individual chats", "Vybrat projekt jednotlivým chatům")}
        </Button>
      </div>
      {isOpen && <List {...props} />}
    </div>
  );
}
