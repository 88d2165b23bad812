import { FolderInput } from "lucide-react";
import { useEffect } from "react";
import { call } from "../../bridge/call";
import { useStore } from "../../bridge/store";
import { useFileDrop } from "../../bridge/useFileDrop";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Card, CardRow, Page, Section } from "../../components/Page";
import { report } from "../../components/Toast";
import { formatAgo, t, useMinuteTick } from "../../texts";
import { ChatGptProjects } from "./ChatGptProjects";
import { ChosenFile, SkippedRecords } from "./ChosenFile";
import { LocalWork } from "./LocalWork";
import css from "./import.module.css";
import { type AnalyzedImport, addFiles, pollOtherImports, analyzeNext, importItems, isUnfinished } from "./importQueue";
import { reportText } from "./importTexts";

const chooseFiles = async () => addFiles(await call("choose_import_files"));

/** An unfinished import that an earlier page has begun. */
function UnfinishedImport({ job }: { job: AnalyzedImport }) {
  const decide = async (work: Promise<unknown>) => {
    await work.finally(refreshWorkspace);
    void analyzeNext();
  };
  return (
    <CardRow
      title={job.filename ?? t("Import", "Import")}
      detail={
        job.status === "ready"
          ? t("The file was checked but not imported.", "Soubor je zkontrolovaný, ale nebyl importován.")
          : t("being checked", "kontroluje se")
      }
    >
      <Button tone="quiet" onPress={() => decide(call("cancel_import", { id: job.id }))}>
        {t("Skip", "Vynechat")}
      </Button>
      {job.status === "ready" && (
        <Button tone="main" onPress={() => decide(call("finish_import", { id: job.id }))}>
          {t("Import this", "Importovat")}
        </Button>
      )}
    </CardRow>
  );
}

function ImportFiles() {
  const items = useStore(importItems);
  const unfinished = useWorkspace(({ imports }) =>
    (imports as AnalyzedImport[]).filter((job) => isUnfinished(job, items)),
  );
  const isEmpty = items.length + unfinished.length === 0;
  const isOtherRunning = unfinished.some(({ status }) => status !== "ready");
  useEffect(() => {
    void analyzeNext();
    return isOtherRunning ? pollOtherImports() : undefined;
  }, [isOtherRunning]);
  const over = useFileDrop((paths) => void addFiles(paths).catch(report));
  const choose = (
    <Button tone={isEmpty ? "main" : "normal"} icon={FolderInput} onPress={chooseFiles}>
      {t("Choose files", "Vybrat soubory")}…
    </Button>
  );
  return (
    <Section
      title={t("Files from elsewhere", "Soubory odjinud")}
      lead={t(
        "ChatGPT, Claude and Gemini let you export your conversations as a ZIP or JSON file, in their settings under data or privacy. Choose the file just as you received it.",
        "ChatGPT, Claude i Gemini umožňují konverzace exportovat jako soubor ZIP nebo JSON, v nastavení pod daty nebo soukromím. Vyberte soubor tak, jak jste ho dostali.",
      )}
      actions={!isEmpty && choose}
    >
      {isEmpty ? (
        <div className={css.drop} data-over={over || undefined}>
          {choose}
          <p>{t("or drop them here", "nebo je sem přetáhněte")}</p>
        </div>
      ) : (
        <Card>
          {unfinished.map((job) => (
            <UnfinishedImport key={job.id} job={job} />
          ))}
          {items.map((item) => (
            <ChosenFile
              key={item.facts.path}
              item={item}
              last={items.filter(({ stage }) => stage === "waiting").length === 0}
            />
          ))}
        </Card>
      )}
    </Section>
  );
}

const maxShown = 8;

function EarlierImports() {
  const imports = useWorkspace(({ imports }) => imports) as AnalyzedImport[];
  useMinuteTick();
  const isListed = ({ status, report }: AnalyzedImport, at: number) =>
    (status === "completed" && report) || (status === "interrupted" && at === imports.length - 1);
  const done = imports.filter(isListed).slice(-maxShown);
  if (done.length === 0) return null;
  return (
    <Section title={t("Imported so far", "Dosud importováno")}>
      <Card>
        {done.toReversed().map((job) => (
          <div key={job.id} className={css.file}>
            <CardRow
              title={job.filename ?? ""}
              detail={
                job.report
                  ? reportText(job.report)
                  : t(
                      "Interrupted before anything was imported. Import it again.",
                      "Přerušeno dřív, než se něco importovalo. Importujte to znovu.",
                    )
              }
            >
              <small>{formatAgo(job.createdAt ?? 0)}</small>
            </CardRow>
            <SkippedRecords job={job} />
          </div>
        ))}
      </Card>
    </Section>
  );
}

export default function Import() {
  return (
    <Page
      title={t("Import", "Import")}
      lead={t(
        "Bring your conversations from elsewhere. They appear in your chats, and your agents can look things up in them. Importing again only adds what's missing, and that includes chats you have deleted.",
        "Přeneste si sem konverzace odjinud. Objeví se ve vašich chatech a vaši agenti v nich mohou hledat. Další import přidá jen to, co tu chybí, tedy i chaty, které jste smazali.",
      )}
    >
      <ImportFiles />
      <ChatGptProjects />
      <LocalWork />
      <EarlierImports />
    </Page>
  );
}
