import { BookOpenText, Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import { call } from "../../bridge/call";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { Select } from "../../parts/Menu";
import { Problem, Section } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { Row } from "../../parts/Row";
import { projectOption } from "../../parts/options";
import { formatAgo, formatBytes, t, useMinute } from "../../texts";
import { Some } from "./Some";
import { type Document, documentsChanged, letAgentsKnow, ownerIsGone, useDocuments } from "./documents";
import css from "./files.module.css";

const nameOf = ({ title }: Document) => title || t("Document", "Dokument");

/** How a document begins, whose it is, and the way to be rid of it. */
function Preview({ document, onClose }: { document: Document; onClose: () => void }) {
  const { id, projectId } = document;
  const projects = useWorkspace(({ projects }) => projects);
  const { value, problem, reload } = useAnswer(() => workspaceCall("documentPreview", { id }), [id]);
  // Its project is gone, and nobody knows it any more.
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

/** The documents whose passages agents find and quote. */
export function Documents({ project }: { project: string }) {
  const { documents, problem, reload } = useDocuments(project);
  const [opened, setOpened] = useState<Document>();
  useMinute();
  const add = async () => {
    const path = await call("choose_file", { purpose: "document" });
    if (path) await letAgentsKnow(project, [path]);
  };
  return (
    <Section
      title={t("What agents know", "Co agenti znají")}
      lead={t(
        "For each answer they look up the relevant passages and cite the document.",
        "Ke každé odpovědi si dohledají důležité pasáže a uvedou dokument.",
      )}
      actions={
        <Button size="small" icon={Plus} onPress={add}>
          {t("Add a document", "Přidat dokument")}
        </Button>
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {documents?.length === 0 && (
        <p className={css.drop}>
          {t("PDF, Word, text, Markdown, CSV, JSON or HTML.", "PDF, Word, text, Markdown, CSV, JSON nebo HTML.")}
        </p>
      )}
      <Some
        items={documents}
        render={(document) => (
          <Row
            key={document.id}
            leading={<BookOpenText aria-hidden />}
            title={nameOf(document)}
            detail={!project && document.projectId && ownerIsGone()}
            trailing={[document.bytes && formatBytes(document.bytes), document.addedAt && formatAgo(document.addedAt)]
              .filter(Boolean)
              .join(" · ")}
            onPress={() => setOpened(document)}
          />
        )}
      />
      {opened && <Preview document={opened} onClose={() => setOpened(undefined)} />}
    </Section>
  );
}
