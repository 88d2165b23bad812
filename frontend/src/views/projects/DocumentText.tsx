import { Trash2 } from "lucide-react";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { Select } from "../../parts/Menu";
import { Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { projectOption } from "../../parts/options";
import { t } from "../../texts";
import { type Document, documentsChanged } from "./documents";
import { nameOf } from "./files";
import css from "./files.module.css";

/** The beginning of a document and the project that it belongs to, with a button to remove it. */
export function DocumentText({ document, onClose }: { document: Document; onClose: () => void }) {
  const { id, projectId } = document;
  const projects = useWorkspace(({ projects }) => projects);
  const { value, problem, reload } = useAnswer(() => workspaceCall("documentPreview", { id }), [id]);
  // The document's project is deleted, so no agent uses it.
  const isLeft = projectId && !projects.some(({ id }) => id === projectId);
  const move = async (projectId: string) => {
    await workspaceCall("moveDocument", { id, projectId });
    documentsChanged();
    onClose();
  };
  const remove = async () => {
    await workspaceCall("deleteDocument", { id });
    documentsChanged();
    onClose();
  };
  return (
    <Dialog
      wide
      title={nameOf(document)}
      lead={t(
        "This is what agents read. The file itself stays where it is.",
        "Tohle čtou agenti. Samotný soubor zůstává, kde je.",
      )}
      onClose={onClose}
      footer={
        <>
          <Select
            showLabel
            label={t("Available in", "Dostupné v")}
            value={projectId ?? ""}
            options={[
              ...(isLeft ? [{ value: projectId, label: t("No project", "Žádný projekt") }] : []),
              { value: "", label: t("All projects", "Všechny projekty") },
              ...projects.map(projectOption),
            ]}
            onChange={move}
          />
          <Button tone="danger" icon={Trash2} onPress={remove}>
            {t("Remove", "Odebrat")}
          </Button>
          <Button tone="main" onPress={onClose}>
            {t("Done", "Hotovo")}
          </Button>
        </>
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {!value && problem === undefined && <Working small label={t("Searching…", "Hledá se…")} />}
      {value && <p className={css.text}>{value.text}</p>}
    </Dialog>
  );
}
