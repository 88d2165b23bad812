import { useState } from "react";
import type { Conversation } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { projectOption } from "../../components/options";
import { t } from "../../texts";
import { displayTitle } from "./names";
import { organize } from "./organize";

export interface OrganizeTarget {
  chat: Pick<Conversation, "id" | "title" | "agentId" | "organization">;
  /** Which dialog to show: "title" for the name, "place" for project and tags. */
  what: "title" | "place";
}

const maxTags = 50;

const readTags = (text: string) => [
  ...new Set(
    text
      .split(",")
      .map((tag) => tag.trim().replace(/^#/, ""))
      .filter(Boolean),
  ),
];

export function OrganizeDialog({ chat, what, onClose }: OrganizeTarget & { onClose: () => void }) {
  const { organization } = chat;
  const projects = useWorkspace(({ projects }) => projects);
  const [title, setTitle] = useState(displayTitle(chat));
  const [tags, setTags] = useState((organization.tags ?? []).join(", "));
  const [projectId, setProject] = useState(organization.projectId ?? "");
  const [problem, setProblem] = useState<unknown>();
  const save = async () => {
    try {
      await organize(
        chat.id,
        what === "title" ? { title: title.trim() } : { tags: readTags(tags).slice(0, maxTags), projectId },
      );
      onClose();
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <Dialog
      title={what === "title" ? t("Rename the chat", "Přejmenovat chat") : t("Project and tags", "Projekt a štítky")}
      onClose={onClose}
      onSubmit={save}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" type="submit">
            {t("Save", "Uložit")}
          </Button>
        </>
      }
    >
      {what === "title" ? (
        <TextField
          label={t("Name", "Název")}
          value={title}
          maxLength={160}
          onChange={setTitle}
          onFocus={(event) => event.target.select()}
        />
      ) : (
        <>
          <TextField
            label={t("Tags", "Štítky")}
            hint={t(
              "Separate them with commas. You can search by them.",
              "Oddělte je čárkami. Dá se podle nich hledat.",
            )}
            value={tags}
            onChange={setTags}
          />
          <Select
            showLabel
            label={t("Project", "Projekt")}
            value={projectId}
            options={[{ value: "", label: t("None", "Žádný") }, ...projects.map(projectOption)]}
            onChange={setProject}
          />
        </>
      )}
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}
