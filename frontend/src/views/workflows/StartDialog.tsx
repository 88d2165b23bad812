import { Paperclip } from "lucide-react";
import { useState } from "react";
import { call } from "../../bridge/call";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextArea } from "../../components/Field";
import { FileChip } from "../../components/FileChip";
import { Problem } from "../../components/Page";
import { useAttempt } from "../../components/useAttempt";
import { t } from "../../texts";
import { type Workflow, workflowAction } from "./workflows";
import css from "./workflows.module.css";

interface Props {
  workflow: Workflow;
  onClose: () => void;
  onStarted: () => void;
}

/** Asks for the workflow's input, if it has any, and starts it. */
export function StartDialog({ workflow, onClose, onStarted }: Props) {
  const [text, write] = useState("");
  const [files, setFiles] = useState<string[]>([]);
  const { busy, problem, attempt } = useAttempt();
  const attach = async () => {
    const paths = await call("choose_files", { purpose: "attachment" });
    setFiles((all) => [...new Set([...all, ...paths])]);
  };
  const start = async () => {
    await workflowAction("start", { id: workflow.id, input: { text, files } });
    onClose();
    onStarted();
  };
  return (
    <Dialog
      title={t("Start {0}?", "Spustit {0}?", workflow.name)}
      lead={
        workflow.input
          ? undefined
          : workflow.steps.some(({ kind }) => kind === "approve")
            ? t(
                "The first agent begins at once. The workflow waits where it needs your approval.",
                "První agent začne hned. Postup počká tam, kde potřebuje váš souhlas.",
              )
            : t(
                "The first agent begins at once. Each step starts without a further question.",
                "První agent začne hned. Kroky začínají bez dalšího ptaní.",
              )
      }
      onClose={onClose}
      onSubmit={() => attempt(start)}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" type="submit" busy={busy}>
            {t("Start", "Spustit")}
          </Button>
        </>
      }
    >
      {problem !== undefined && <Problem problem={problem} />}
      {workflow.input && (
        <div className={css.asked}>
          <TextArea label={workflow.input.label} maxLength={8000} value={text} onChange={write} />
          <div className={css.files}>
            {files.map((path) => (
              <FileChip key={path} path={path} onRemove={() => setFiles(files.filter((one) => one !== path))} />
            ))}
            <Button size="small" icon={Paperclip} onPress={attach}>
              {t("Attach a file", "Přiložit soubor")}
            </Button>
          </div>
        </div>
      )}
    </Dialog>
  );
}
