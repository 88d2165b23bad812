import { FolderInput } from "lucide-react";
import { call } from "../../bridge/call";
import { useStore } from "../../bridge/store";
import { useFileDrop } from "../../bridge/useFileDrop";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Card, Entry, Page, Section } from "../../parts/Page";
import { formatAgo, t, useMinute } from "../../texts";
import { ChatGptProjects } from "./ChatGptProjects";
import { ChosenFile } from "./ChosenFile";
import { LocalWork } from "./LocalWork";
import css from "./import.module.css";
import { type Looked, addFiles, importing, isOpen } from "./importing";
import { reportText } from "./words";

const chooseFiles = async () => addFiles(await call("choose_import_files"));

function Files() {
  const items = useStore(importing);
  const over = useFileDrop((paths) => void addFiles(paths));
  const choose = (
    <Button tone={items.length === 0 ? "main" : "normal"} icon={FolderInput} onPress={chooseFiles}>
      {t("Choose files", "Vybrat soubory")}…
    </Button>
  );
  return (
    <Section
      title={t("Files from elsewhere", "Soubory odjinud")}
      lead={t(
        "ChatGPT, Claude and Gemini give you your conversations as a ZIP or JSON file, in their settings under data or privacy. Choose it as it came.",
        "ChatGPT, Claude i Gemini vám vaše konverzace vydají jako soubor ZIP nebo JSON, v nastavení pod daty nebo soukromím. Vyberte ho tak, jak přišel.",
      )}
      actions={items.length > 0 && choose}
    >
      {items.length === 0 ? (
        <div className={css.drop} data-over={over || undefined}>
          {choose}
          <p>{t("or drop them here", "nebo je sem přetáhněte")}</p>
        </div>
      ) : (
        <Card>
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

/** What an earlier page has begun and nobody has decided about. */
function LeftOpen({ job }: { job: Looked }) {
  return (
    <Entry
      title={job.filename ?? t("Import", "Import")}
      detail={t(
        "Its file has been looked through, but it was not brought in.",
        "Soubor je prohlédnutý, ale nebyl převzat.",
      )}
    >
      <Button onPress={() => call("cancel_import", { id: job.id })}>{t("Leave out", "Vynechat")}</Button>
      <Button tone="main" onPress={() => call("finish_import", { id: job.id })}>
        {t("Bring in", "Převzít")}
      </Button>
    </Entry>
  );
}

const shown = 8;

function Earlier() {
  const imports = useWorkspace(({ imports }) => imports) as Looked[];
  const items = useStore(importing);
  useMinute();
  const open = imports.filter((job) => isOpen(job, items));
  const done = imports.filter(({ status, report }) => status === "completed" && report).slice(-shown);
  if (open.length + done.length === 0) return null;
  return (
    <Section title={t("What has come so far", "Co už přišlo")}>
      <Card>
        {open.map((job) => (
          <LeftOpen key={job.id} job={job} />
        ))}
        {done.toReversed().map((job) => (
          <Entry key={job.id} title={job.filename ?? ""} detail={reportText(job.report!)}>
            <small>{formatAgo(job.createdAt ?? 0)}</small>
          </Entry>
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
        "Bring along what you have said elsewhere. You find it in your chats, and your agents can look things up in it. Choosing the same file again adds only what is new.",
        "Přineste si, co jste řekli jinde. Najdete to ve svých chatech a vaši agenti v tom mohou hledat. Když stejný soubor vyberete znovu, přibude jen to nové.",
      )}
    >
      <Files />
      <ChatGptProjects />
      <LocalWork />
      <Earlier />
    </Page>
  );
}
