import { FolderOpen, SquareTerminal } from "lucide-react";
import { useState } from "react";
import { call } from "../../bridge/call";
import { createQueue } from "../../bridge/queue";
import { useAsync } from "../../bridge/useAsync";
import { refreshWorkspace, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { useAdvanced } from "../../frame/modes";
import { Button, IconButton } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { Card, CardRow, Page, Problem, Section } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { notify } from "../../components/Toast";
import { formatAgo, t } from "../../texts";
import css from "./Folders.module.css";

interface SourceFolder {
  name: string;
  /** The name suggests private contents. */
  sensitive: boolean;
  allowed: boolean;
  changed: number | null;
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    agentFolders: { payload: { base: string }; result: { base: string; folders: SourceFolder[] } };
    saveAgentFolders: { payload: { base: string; allowed: string[] }; result: true };
  }
}

interface Preview {
  path: string;
  exists: boolean;
  digest: string;
}

const folderAction = <Result,>(action: string, payload: object = {}) =>
  call("workspace_folder_action", { action, payload }) as Promise<Result>;

const chooseFolder = () => call("choose_file", { purpose: "folder" });

function ConfirmWorkFolder({ preview, onClose }: { preview: Preview; onClose: (changed: boolean) => void }) {
  const apply = async () => {
    await folderAction("apply", { path: preview.path, digest: preview.digest, confirmed: true });
    notify(t("Agents will work there from now on", "Agenti odteď pracují tam"));
    onClose(true);
  };
  return (
    <Dialog
      title={t("Work in this folder?", "Pracovat v této složce?")}
      lead={preview.path}
      onClose={() => onClose(false)}
      footer={
        <>
          <Button onPress={() => onClose(false)}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" onPress={apply}>
            {t("Use this folder", "Použít tuto složku")}
          </Button>
        </>
      }
    >
      <p>
        {preview.exists
          ? t(
              "New work goes there. What agents have made so far stays where it is.",
              "Nová práce půjde tam. Co agenti dosud vytvořili, zůstane, kde je.",
            )
          : t(
              "The folder will be created. What agents have made so far stays where it is.",
              "Složka se vytvoří. Co agenti dosud vytvořili, zůstane, kde je.",
            )}
      </p>
    </Dialog>
  );
}

function WorkFolder() {
  const status = useAsync(() => folderAction<{ selected: { path?: string } | null; available: boolean }>("status"), []);
  const [preview, setPreview] = useState<Preview>();
  const advanced = useAdvanced();
  const choose = async () => {
    const path = await chooseFolder();
    if (path) setPreview(await folderAction<Preview>("preview", { path }));
  };
  if (status.problem !== undefined) return <Problem problem={status.problem} onRetry={status.reload} />;
  if (!status.value) return <BusyIndicator small label={t("Checking the folder…", "Zjišťuje se stav složky…")} />;
  const { selected, available } = status.value;
  return (
    <Card>
      <CardRow
        title={selected?.path ?? t("Tavrel, among your documents", "Tavrel ve vašich dokumentech")}
        detail={
          !selected?.path
            ? t("It's created when an agent first needs it.", "Vytvoří se, až ji agent poprvé bude potřebovat.")
            : !available && t("This folder isn't available right now.", "Tato složka teď není dostupná.")
        }
      >
        {available && (
          <>
            <IconButton
              icon={FolderOpen}
              label={t("Open the folder", "Otevřít složku")}
              onPress={() => folderAction("open")}
            />
            {advanced && (
              <IconButton
                icon={SquareTerminal}
                label={t("Open a terminal there", "Otevřít tam terminál")}
                onPress={() => folderAction("terminal")}
              />
            )}
          </>
        )}
        <Button onPress={choose}>{t("Choose another…", "Vybrat jinou…")}</Button>
      </CardRow>
      {preview && (
        <ConfirmWorkFolder
          preview={preview}
          onClose={(changed) => {
            setPreview(undefined);
            if (changed) void status.reload();
          }}
        />
      )}
    </Card>
  );
}

// Changes run one after the other, because the folders are saved as a whole, which can be slow on another disk.
const enqueue = createQueue();

function AllowedFolders({ base }: { base: string }) {
  const listing = useAsync(() => workspaceCall("agentFolders", { base }), [base]);
  if (listing.problem !== undefined) return <Problem problem={listing.problem} onRetry={listing.reload} />;
  if (!listing.value) return <BusyIndicator small label={t("Reading the folders…", "Načítají se složky…")} />;
  const { folders } = listing.value;
  const allow = (name: string, allowed: boolean) =>
    enqueue(async () => {
      const latest = await workspaceCall("agentFolders", { base });
      const next = latest.folders.map((folder) => (folder.name === name ? { ...folder, allowed } : folder));
      await workspaceCall("saveAgentFolders", {
        base,
        allowed: next.filter((folder) => folder.allowed).map((folder) => folder.name),
      });
      listing.set({ base, folders: next });
    });
  if (folders.length === 0) return <p>{t("There are no folders in it.", "Nejsou v ní žádné složky.")}</p>;
  return (
    <div className={css.folders}>
      {folders.map(({ name, sensitive, allowed, changed }) => (
        <Toggle
          key={name}
          label={name}
          hint={
            sensitive
              ? t("Sounds private", "Podle názvu je soukromá")
              : changed && t("Changed {0}", "Změněno {0}", formatAgo(changed))
          }
          checked={allowed}
          onChange={(on) => allow(name, on)}
        />
      ))}
    </div>
  );
}

function SourceFolders() {
  const base = useWorkspace(({ settings }) => settings.find(({ id }) => id === "agent-folders")?.base);
  const chosen = typeof base === "string" ? base : "";
  const save = async (next: string) => {
    await workspaceCall("saveAgentFolders", { base: next, allowed: [] });
    await refreshWorkspace();
  };
  const choose = async () => {
    const path = await chooseFolder();
    if (path && path !== chosen) await save(path);
  };
  return (
    <Section
      title={t("Folders to read", "Složky ke čtení")}
      lead={t(
        "Agents can read the folders you turn on. Only agents that work freely or under Codex's review could change anything there without asking you.",
        "Agenti smějí číst složky, které zapnete. Bez ptaní by v nich mohli něco změnit jen agenti, kteří pracují volně nebo pod kontrolou Codexu.",
      )}
    >
      <Card>
        <CardRow title={chosen || t("None so far", "Zatím žádné")}>
          {chosen && <Button onPress={() => save("")}>{t("Remove", "Odebrat")}</Button>}
          <Button onPress={choose}>{t("Choose a folder", "Vybrat složku")}…</Button>
        </CardRow>
        {chosen && <AllowedFolders base={chosen} />}
      </Card>
    </Section>
  );
}

interface Downloads {
  path: string;
  /** The user has chosen another folder than the default. */
  custom: boolean;
}

const downloads = (action: string, path?: string) =>
  call("browser_downloads", { action, payload: { path } }) as Promise<Downloads>;

/** Selects the folder for what the agents' browsers download. */
function DownloadsFolder() {
  const folder = useAsync(() => downloads("get"), []);
  const save = async (path: string) => folder.set(await downloads("set", path));
  const choose = async () => {
    const path = await chooseFolder();
    if (path) await save(path);
  };
  if (folder.problem !== undefined) return <Problem problem={folder.problem} onRetry={folder.reload} />;
  if (!folder.value) return null;
  return (
    <Section
      title={t("Downloads", "Stažené soubory")}
      lead={t(
        "What you and your agents download in their browsers is saved here.",
        "Sem se ukládá, co vy a vaši agenti stáhnete v jejich prohlížečích.",
      )}
    >
      <Card>
        <CardRow title={folder.value.path}>
          {folder.value.custom && <Button onPress={() => save("")}>{t("Use the usual one", "Použít obvyklou")}</Button>}
          <Button onPress={choose}>{t("Choose another…", "Vybrat jinou…")}</Button>
        </CardRow>
      </Card>
    </Section>
  );
}

export default function Folders() {
  return (
    <Page title={t("Folders", "Složky")}>
      <Section
        title={t("Working folder", "Pracovní složka")}
        lead={t(
          "Agents keep their work here. Each project gets its own folder inside it, unless you've given it another one.",
          "Sem agenti ukládají, co vytvoří. Každý projekt v ní má vlastní složku, pokud jste mu nedali jinou.",
        )}
      >
        <WorkFolder />
      </Section>
      <SourceFolders />
      <DownloadsFolder />
    </Page>
  );
}
