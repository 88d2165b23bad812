import { FolderOpen, FolderSearch } from "lucide-react";
import { useState } from "react";
import { call } from "../../bridge/call";
import type { Project } from "../../bridge/records";
import { saveRecord } from "../../bridge/workspace";
import { go } from "../../frame/place";
import { useUnsaved } from "../../frame/unsaved";
import { Button, IconButton } from "../../parts/Button";
import { TextArea, TextField } from "../../parts/Field";
import { Page, Problem, Section } from "../../parts/Page";
import { notify } from "../../parts/Toast";
import { t } from "../../texts";
import { Chats } from "./Chats";
import { Icon } from "./Icon";
import css from "./projects.module.css";

/** Everything about one project, on one page that is saved as a whole. */
export function Editor({ project, isNew }: { project: Project; isNew: boolean }) {
  const { draft, change, forget } = useUnsaved(`projects/${isNew ? "new" : project.id}`, project);
  const [problem, setProblem] = useState<unknown>();
  const leave = () => {
    forget();
    go("projects");
  };

  const chooseFolder = async () => {
    const folder = await call("choose_file", { purpose: "folder" });
    if (folder) change({ folder });
  };
  const save = async () => {
    setProblem(undefined);
    try {
      await saveRecord("projects", { ...draft, name: draft.name.trim(), folder: draft.folder?.trim() ?? "" });
      notify(t("Saved", "Uloženo"));
      leave();
    } catch (failure) {
      setProblem(failure);
    }
  };

  return (
    <Page
      title={isNew ? t("New project", "Nový projekt") : project.name}
      actions={
        <>
          <Button onPress={leave}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" disabled={!draft.name.trim()} onPress={save}>
            {isNew ? t("Create the project", "Vytvořit projekt") : t("Save", "Uložit")}
          </Button>
        </>
      }
    >
      {problem !== undefined && <Problem problem={problem} />}
      <div className={css.form}>
        <div className={css.name}>
          <Icon name={draft.name} icon={draft.icon} onChange={(icon) => change({ icon })} />
          <TextField
            autoFocus={isNew}
            label={t("Name", "Název")}
            maxLength={120}
            value={draft.name}
            onChange={(name) => change({ name })}
            onKeyDown={({ key }) => key === "Enter" && draft.name.trim() && void save()}
          />
        </div>
        <TextArea
          rows={5}
          label={t("What every agent should know here", "Co tu má každý agent vědět")}
          hint={t(
            "What it is about, how it is done, what to avoid. The first 3,000 characters count.",
            "O co jde, jak se to dělá, čemu se vyhnout. Počítá se prvních 3 000 znaků.",
          )}
          value={draft.instructions ?? ""}
          onChange={(instructions) => change({ instructions })}
        />
        <TextField
          label={t("Folder", "Složka")}
          hint={t(
            "Agents work here. Without one, the project gets a folder of its own when it needs it.",
            "Tady agenti pracují. Bez ní dostane projekt vlastní složku, až ji bude potřebovat.",
          )}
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
              <IconButton
                size="small"
                icon={FolderSearch}
                label={t("Choose a folder", "Vybrat složku")}
                onPress={chooseFolder}
              />
            </>
          }
        />
      </div>
      {!isNew && (
        <Section
          title={t("Chats", "Chaty")}
          actions={
            <Button size="small" onPress={() => go("chat", "new", "", project.id)}>
              {t("New chat", "Nový chat")}
            </Button>
          }
        >
          <Chats project={project.id} />
        </Section>
      )}
    </Page>
  );
}
