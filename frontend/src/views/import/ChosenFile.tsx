import { Check, FileArchive, FileText } from "lucide-react";
import { useState } from "react";
import { useWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { ClickGuard } from "../../components/QuestionCard";
import { Button } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Select } from "../../components/Menu";
import { CardRow, Problem } from "../../components/Page";
import { Progress } from "../../components/Progress";
import { projectOption } from "../../components/options";
import { formatBytes, formatNumber, t } from "../../texts";
import { explain } from "../../texts/problems";
import { ChatProjects } from "./ChatProjects";
import css from "./import.module.css";
import {
  type ImportItem,
  type AnalyzedImport,
  type Source,
  startImport,
  updateItem,
  analyzeNext,
  hasOnlySessions,
  skipItem,
} from "./importQueue";
import {
  addedText,
  chatsText,
  filesText,
  isEmpty,
  messagesText,
  partsText,
  reportText,
  sources,
  storedText,
} from "./importTexts";

function SourceChoice({ item }: { item: ImportItem }) {
  const offered = (Object.keys(sources) as Source[]).filter(
    (source) => !hasOnlySessions(item) || source === "codex" || source === "claude-code",
  );
  return (
    <Select
      showLabel
      label={t("Source", "Zdroj")}
      value={item.source ?? ""}
      options={[
        ...(item.source ? [] : [{ value: "", label: t("Choose", "Vybrat") }]),
        ...offered.map((value) => ({ value, label: sources[value]() })),
      ]}
      onChange={(source) => updateItem(item.facts.path, { source: (source || undefined) as Source | undefined })}
    />
  );
}

function AccountChoice({ item }: { item: ImportItem }) {
  const accounts = useWorkspace(({ accounts }) => accounts);
  if (accounts.length === 0)
    return (
      <Button onPress={() => navigate("connections", "accounts")}>
        {t("Connect an AI first", "Nejdřív připojte umělou inteligenci")}
      </Button>
    );
  return (
    <Select
      showLabel
      label={t("Account", "Účet")}
      value={item.account ?? ""}
      options={[
        { value: "", label: t("Choose", "Vybrat") },
        ...accounts.map(({ id, alias }) => ({ value: id, label: alias })),
      ]}
      onChange={(account) => updateItem(item.facts.path, { account: account || undefined })}
    />
  );
}

function SessionList({ item }: { item: ImportItem }) {
  const { path, sessions = [] } = item.facts;
  const chosen = new Set(item.sessions);
  const choose = (name: string, isSelected: boolean) =>
    updateItem(path, { sessions: isSelected ? [...item.sessions, name] : item.sessions.filter((one) => one !== name) });
  return (
    <div className={css.sessions} role="group" aria-label={t("Sessions", "Relace")}>
      {sessions.map(({ name, size, eligible }) => (
        <Toggle
          key={name}
          label={name}
          hint={formatBytes(size)}
          disabled={!eligible}
          checked={chosen.has(name)}
          onChange={(isSelected) => choose(name, isSelected)}
        />
      ))}
    </div>
  );
}

function SourceForm({ item }: { item: ImportItem }) {
  const { sessions = [], sessionTotal = 0 } = item.facts;
  const isComplete =
    item.source && (item.source !== "tavrel" || item.account) && (!hasOnlySessions(item) || item.sessions.length);
  const startAnalysis = () => {
    updateItem(item.facts.path, { stage: "waiting" });
    void analyzeNext();
  };
  return (
    <div className={css.more}>
      {hasOnlySessions(item) && <SessionList item={item} />}
      {sessionTotal > sessions.length && (
        <p>
          {t(
            "These are the first {0} of {1} sessions. Pack the others into another ZIP.",
            "Tady je prvních {0} z {1} relací. Ostatní zabalte do dalšího ZIPu.",
            formatNumber(sessions.length),
            formatNumber(sessionTotal),
          )}
        </p>
      )}
      <div className={css.controls}>
        <SourceChoice item={item} />
        {item.source === "tavrel" && <AccountChoice item={item} />}
        <Button tone="main" disabled={!isComplete} onPress={startAnalysis}>
          {t("See what's inside", "Zobrazit obsah")}
        </Button>
      </div>
    </div>
  );
}

/** Whether the warning is about something that could not be imported. */
const isSkipWarning = (warning: string) => /^(Record \d+ skipped: |Skipped session )/.test(warning);

export function SkippedRecords({ job }: { job?: AnalyzedImport }) {
  const [open, setOpen] = useState(false);
  const losses = (job?.warnings ?? []).filter(isSkipWarning);
  if (losses.length === 0) return null;
  return (
    <div>
      <Button size="small" tone="quiet" aria-expanded={open} onPress={() => setOpen(!open)}>
        {t("Some of it couldn't be read", "Něco z toho nešlo přečíst")}
      </Button>
      {open && (
        <ul className={css.titles}>
          {losses.map((line) => (
            <li key={line}>{explain(line)}</li>
          ))}
        </ul>
      )}
    </div>
  );
}

function ImportActions({ item, last }: { item: ImportItem; last: boolean }) {
  const projects = useWorkspace(({ projects }) => projects);
  if (item.stage === "importing") return <Progress label={item.facts.filename} />;
  if (item.stage === "done")
    return (
      item.report && (
        <ClickGuard>
          <Button onPress={() => navigate("chat")}>{t("Go to chats", "K chatům")}</Button>
        </ClickGuard>
      )
    );
  return (
    <>
      {item.job && projects.length > 0 && (
        <Select
          showLabel
          label={t("Project", "Projekt")}
          value={item.project}
          options={[{ value: "", label: t("None", "Žádný") }, ...projects.map(projectOption)]}
          onChange={(project) => updateItem(item.facts.path, { project })}
        />
      )}
      <Button tone={last ? "main" : "normal"} onPress={() => startImport(item, false)}>
        {t("Import this", "Importovat")}
      </Button>
      {!last && (
        <Button tone="main" onPress={() => startImport(item, true)}>
          {t("Import all files", "Importovat všechny soubory")}
        </Button>
      )}
    </>
  );
}

/**
 * The contents of a file and the choices for importing them. They stay in place during the import and after it, so that
 * no other button moves under the pointer.
 */
function ImportContents({ item, last }: { item: ImportItem; last: boolean }) {
  const { path, chatFiles } = item.facts;
  const hasProjects = useWorkspace(({ projects }) => projects.length > 0);
  const count = item.analyzed?.count ?? 0;
  const titles = item.titles.length > 0 && (
    <ul className={css.titles}>
      {item.titles.slice(0, 5).map((title, index) => (
        <li key={index}>{title}</li>
      ))}
      {count > 5 && <li>…</li>}
    </ul>
  );
  return (
    <>
      <fieldset className={css.more} disabled={item.stage !== "ready"}>
        {item.job && hasProjects && count > 1 ? (
          <ChatProjects job={item.job} count={count}>
            {titles}
          </ChatProjects>
        ) : (
          titles
        )}
        <SkippedRecords job={item.analyzed} />
        {item.parts && (
          <Toggle
            label={t("Projects and memories", "Projekty a vzpomínky")}
            hint={partsText(item.parts)}
            checked={item.withParts}
            onChange={(withParts) => updateItem(path, { withParts })}
          />
        )}
        {(chatFiles ?? 0) > 0 && (
          <Toggle
            label={t("Pictures and files from the chats", "Obrázky a soubory k chatům")}
            hint={filesText(chatFiles!)}
            checked={item.withFiles}
            onChange={(withFiles) => updateItem(path, { withFiles })}
          />
        )}
      </fieldset>
      <div className={css.controls}>
        <ImportActions item={item} last={last} />
      </div>
    </>
  );
}

function outcomeOf({ report, added, files }: ImportItem): string {
  const texts = [
    report && !isEmpty(report) && reportText(report),
    added && addedText(added),
    files && storedText(files),
  ];
  return texts.filter(Boolean).join(" · ") || t("You already have everything in it", "Všechno z něj už tu máte");
}

function detailOf(item: ImportItem): string {
  const { facts, stage, source, count, analyzed } = item;
  const from = source && sources[source]();
  const size = facts.size === undefined ? undefined : formatBytes(facts.size);
  const now = {
    choosing: undefined,
    waiting: t("up next", "je na řadě"),
    analyzing: count > 0 ? t("{0} so far", "zatím {0}", chatsText(count)) : t("being checked", "kontroluje se"),
    ready: analyzed && `${chatsText(analyzed.count ?? 0)} · ${messagesText(analyzed.messages ?? 0)}`,
    importing: t("being imported", "importuje se"),
    done: outcomeOf(item),
    failed: item.report && reportText(item.report),
  }[stage];
  return [from, size, now].filter(Boolean).join(" · ");
}

function ImportProblem({ item: { facts, problem } }: { item: ImportItem }) {
  if (facts.filename.endsWith(".tavrel-backup"))
    return (
      <Problem
        problem={t(
          "This is a copy of a whole workspace. Open it under Settings › Backups.",
          "Tohle je kopie celého pracovního prostoru. Otevřete ji v Nastavení › Zálohy.",
        )}
      />
    );
  if (problem !== undefined) return <Problem problem={problem} />;
  const [inner] = facts.archives ?? [];
  return (
    <Problem
      problem={
        inner
          ? t(
              "The export is another ZIP inside this one. Unpack it and choose {0}.",
              "Export je ZIP uvnitř tohoto. Rozbalte ho a vyberte {0}.",
              inner.split("/").at(-1)!,
            )
          : t("There are no conversations in it.", "Nejsou v něm žádné konverzace.")
      }
    />
  );
}

/** A file to import: its contents, the user's choices and the result. */
export function ChosenFile({ item, last }: { item: ImportItem; last: boolean }) {
  const { facts, stage } = item;
  const isWorking = stage === "analyzing" || stage === "importing";
  const Icon = stage === "done" ? Check : facts.filename.toLowerCase().endsWith(".zip") ? FileArchive : FileText;
  return (
    <div className={css.file}>
      <CardRow title={facts.filename} detail={detailOf(item)} leading={<Icon aria-hidden />}>
        {stage !== "done" && !(stage === "importing" && item.report) && (
          <Button tone="quiet" onPress={() => skipItem(item)}>
            {isWorking ? t("Cancel", "Zrušit") : t("Skip", "Vynechat")}
          </Button>
        )}
      </CardRow>
      {stage === "analyzing" && <Progress label={facts.filename} />}
      {stage === "choosing" && <SourceForm item={item} />}
      {(stage === "failed" || item.problem !== undefined) && <ImportProblem item={item} />}
      {(stage === "ready" || stage === "importing" || stage === "done") && <ImportContents item={item} last={last} />}
    </div>
  );
}
