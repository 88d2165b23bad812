import { Trash2 } from "lucide-react";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { projectOption } from "../../components/options";
import { t } from "../../texts";
import { type Document, reloadDocuments } from "./documents";
import { nameOf } from "./files";
import css from "./files.module.css";

/** The beginning of a document and the project that it belongs to, with a button to remove it. */
export function DocumentText({ document, onClose }: { document: Document; onClose: () => void }) {
  const { id, projectId } = document;
  const projects = useWorkspace(({ projects }) => projects);
  const { value, problem, reload } = useAsync(() => workspaceCall("documentPreview", { id }), [id]);
  // The document's project is deleted, so no agent uses it.
  const isOrphaned = projectId && !projects.some(({ id }) => id === projectId);
  const move = async (projectId: string) => {
    await workspaceCall("moveDocument", { id, projectId });
    reloadDocuments();
    onClose();
  };
  const remove = async () => {
    await workspaceCall("deleteDocument", { id });
    reloadDocuments();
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
              ...(isOrphaned ? [{ value: projectId, label: t("No project", "Žádný projekt") }] : []),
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
      {!value && problem === undefined && <BusyIndicator small label={t("Searching…", "Hledá se…")} />}
      {value && <p className={css.text}>{value.text}</p>}
    </Dialog>
  );
}
