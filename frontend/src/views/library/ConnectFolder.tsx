import { ArrowLeft, Check } from "lucide-react";
import { useState } from "react";
import {
  type ServiceAccount,
  isServiceAccount,
  useServiceAccounts,
  useDefaultPromotionAgent,
} from "../../bridge/channels";
import { type CloudItem, browseFolders, chooseFolder, saveWithoutFolder } from "../../bridge/serviceAccounts";
import { navigate } from "../../frame/route";
import { useAdvanced } from "../../frame/modes";
import { Button } from "../../components/Button";
import { TextField } from "../../components/Field";
import { NetworkIcon } from "../../components/NetworkIcon";
import { Card, CardRow, Page } from "../../components/Page";
import { notify } from "../../components/Toast";
import { t } from "../../texts";
import { Connect } from "../channels/Connect";
import { ConnectionMethodList } from "../channels/ConnectionMethodList";
import { type ConnectionMethod, folderMethods } from "../channels/connectionMethods";
import { FolderBrowser } from "./Folder";
import { openLibrary } from "./navigation";
import css from "./library.module.css";

const back = () => ({ label: t("All photos and videos", "Všechny fotky a videa"), onPress: openLibrary });

/** Selects a SharePoint library by its ID, which Microsoft shows to administrators. */
function SharePoint({ account, onChange }: { account: ServiceAccount; onChange: (account: ServiceAccount) => void }) {
  const [driveId, write] = useState(account.driveId ?? "");
  const open = async () => onChange(await saveWithoutFolder(account, driveId.trim()));
  return (
    <TextField
      label={t("SharePoint library", "Knihovna SharePointu")}
      hint={t("Its drive ID. Without one, your own OneDrive is shown.", "Její ID disku. Bez něj je tu váš OneDrive.")}
      value={driveId}
      spellCheck={false}
      onChange={write}
      end={
        <Button size="small" disabled={driveId.trim() === (account.driveId ?? "")} onPress={open}>
          {t("Show", "Zobrazit")}
        </Button>
      }
    />
  );
}

interface ChooseProps {
  account: ServiceAccount;
  method: ConnectionMethod;
  onChange: (account: ServiceAccount) => void;
}

function ChooseFolder({ account, method, onChange }: ChooseProps) {
  const advanced = useAdvanced();
  const [path, setPath] = useState<readonly CloudItem[]>([]);
  const currentFolder = path.at(-1);
  const choose = async () => {
    await chooseFolder(account.id, currentFolder!.id);
    notify(t("Connected: {0}", "Připojeno: {0}", currentFolder!.name));
    openLibrary();
  };
  return (
    <Page
      title={t("Which folder?", "Která složka?")}
      lead={t(
        "Open the one with your photos. Tavrel and your agents can see that folder, and nothing else in {0}.",
        "Otevřete tu se svými fotkami. Tavrel a vaši agenti uvidí ji, a z {0} nic jiného.",
        method.name,
      )}
      actions={
        <Button tone="main" icon={Check} disabled={!currentFolder} onPress={choose}>
          {currentFolder
            ? t("Use “{0}”", "Použít „{0}“", currentFolder.name)
            : t("Use this folder", "Použít tuto složku")}
        </Button>
      }
    >
      {advanced && account.service === "onedrive" && <SharePoint account={account} onChange={onChange} />}
      <FolderBrowser
        load={(folder, cursor) => browseFolders(account.id, folder, cursor)}
        path={path}
        onPath={setPath}
      />
    </Page>
  );
}

/** Connects a cloud folder, in the same way as a channel. Route: `#/promotion/library/connect/SERVICE/ACCOUNT`. */
export function ConnectFolder({ service, id }: { service?: string; id?: string }) {
  const accounts = useServiceAccounts();
  const helper = useDefaultPromotionAgent();
  const [chosen, setChosen] = useState<ServiceAccount>();
  const methods = folderMethods();
  const method = methods.find((one) => one.id === service);
  const isUnfinished = (account: ServiceAccount) => account.service === service && !account.rootId;
  const existing = accounts.find((account) => (id ? account.id === id : isUnfinished(account)));
  if (!method)
    return (
      <Page
        wide
        title={t("Where are your photos?", "Kde máte fotky?")}
        actions={
          <Button icon={ArrowLeft} onPress={openLibrary}>
            {back().label}
          </Button>
        }
      >
        <ConnectionMethodList
          methods={methods}
          onConnect={({ id }) => navigate("promotion", "library", "connect", id)}
        />
      </Page>
    );
  if (chosen) return <ChooseFolder key={chosen.driveId} account={chosen} method={method} onChange={setChosen} />;
  return (
    <Connect key={method.id} method={method} existing={existing} helper={helper} back={back()}>
      {([found], onRejected) => (
        <Page
          title={t("Is this you?", "Jste to vy?")}
          lead={t("Nothing in it has been read yet.", "Zatím se z něj nic nečetlo.")}
        >
          <Card>
            <CardRow leading={<NetworkIcon framed name={method.id} />} title={found!.name} detail={method.name} />
          </Card>
          <div className={css.answers}>
            <Button
              tone="main"
              icon={Check}
              onPress={async () => {
                const account = await found!.accept();
                if (isServiceAccount(account) && !account.rootId) setChosen(account);
                else openLibrary();
              }}
            >
              {t("Yes, choose a folder", "Ano, vybrat složku")}
            </Button>
            <Button onPress={() => found!.reject().then(onRejected)}>
              {t("No, another account", "Ne, jiný účet")}
            </Button>
          </div>
        </Page>
      )}
    </Connect>
  );
}
