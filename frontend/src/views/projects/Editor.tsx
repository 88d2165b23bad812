import { FolderOpen } from "lucide-react";
import { call } from "../../bridge/call";
import { pathExists } from "../../bridge/pathExists";
import type { Project } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { useRecordForm } from "../../frame/recordForm";
import { IconButton } from "../../components/Button";
import { TextArea, TextField } from "../../components/Field";
import { Page } from "../../components/Page";
import { t } from "../../texts";
import { FolderChoice } from "./FolderChoice";
import { IconPicker } from "./IconPicker";
import { ProjectCard } from "./ProjectCard";
import { unsavedCard } from "./card";
import css from "./projects.module.css";

/** Form for a project: its name, its instructions and the folder in which its agents work. */
export function Editor({ project, isNew }: { project: Project; isNew: boolean }) {
  const { draft, change, problem, actions, nameField } = useRecordForm({
    kind: "projects",
    record: project,
    isNew,
    create: t("Create the project", "Vytvořit projekt"),
    hasPage: true,
    tidy: (draft) => ({ ...draft, folder: draft.folder?.trim() ?? "" }),
    otherInput: unsavedCard(project.id),
  });

  const { folder } = project;
  const { value: isGone } = useAsync(async () => Boolean(folder) && !(await pathExists(folder!)), [folder]);

  return (
    <Page title={isNew ? t("New project", "Nový projekt") : project.name} actions={actions}>
      {problem}
      <div className={css.form}>
        <div className={css.name}>
          <IconPicker name={draft.name} icon={draft.icon} onChange={(icon) => change({ icon })} />
          {nameField}
        </div>
        <TextArea
          rows={5}
          label={t("What every agent should know here", "Co tu má každý agent vědět")}
          hint={t(
            "What it's about, how things are done, what to avoid. Only the first 3,000 characters are used.",
            "O co jde, jak se to dělá, čemu se vyhnout. Použije se jen prvních 3 000 znaků.",
          )}
          value={draft.instructions ?? ""}
          onChange={(instructions) => change({ instructions })}
        />
        <TextField
          label={t("Folder", "Složka")}
          hint={t(
            "Agents work here. If you don't choose one, the project gets its own folder when it needs it.",
            "Tady agenti pracují. Když žádnou nevyberete, projekt dostane vlastní složku, až ji bude potřebovat.",
          )}
          problem={
            isGone && folder === draft.folder
              ? t("This folder is gone. Choose another one.", "Tahle složka už neexistuje. Vyberte jinou.")
              : undefined
          }
          value={draft.folder ?? ""}
          onChange={(folder) => change({ folder })}
          end={
            <>
              {project.folder && project.folder === draft.folder && (
                <IconButton
                  size="small"
                  icon={FolderOpen}
                  label={t("Open the folder", "Otevřít složku")}
                  onPress={() => call("open_local", { path: project.folder!, folder: true })}
                />
              )}
              <FolderChoice onChoose={(folder) => change({ folder })} />
            </>
          }
        />
      </div>
      {!isNew && <ProjectCard whole project={project.id} />}
    </Page>
  );
}
