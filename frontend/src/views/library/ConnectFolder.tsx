import { ArrowLeft, Check } from "lucide-react";
import { useState } from "react";
import { type ServiceAccount, isAccount, useAccounts, usePromoter } from "../../bridge/channels";
import { type CloudItem, browseFolders, chooseFolder, saveWithoutFolder } from "../../bridge/services";
import { go } from "../../frame/place";
import { useAdvanced } from "../../frame/modes";
import { Button } from "../../parts/Button";
import { TextField } from "../../parts/Field";
import { NetworkSign } from "../../parts/NetworkSign";
import { Card, Entry, Page } from "../../parts/Page";
import { notify } from "../../parts/Toast";
import { t } from "../../texts";
import { Connect } from "../channels/Connect";
import { WayList } from "../channels/WayList";
import { type Way, allFolders } from "../channels/ways";
import { Browser } from "./Folder";
import { openAll } from "./places";
import css from "./library.module.css";

const back = () => ({ label: t("All photos and videos", "Všechny fotky a videa"), onPress: openAll });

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
  way: Way;
  onChange: (account: ServiceAccount) => void;
}

function ChooseFolder({ account, way, onChange }: ChooseProps) {
  const advanced = useAdvanced();
  const [path, setPath] = useState<readonly CloudItem[]>([]);
  const here = path.at(-1);
  const choose = async () => {
    await chooseFolder(account.id, here!.id);
    notify(t("Connected: {0}", "Připojeno: {0}", here!.name));
    openAll();
  };
  return (
    <Page
      title={t("Which folder?", "Která složka?")}
      lead={t(
        "Open the one with your photos. Tavrel and your agents can see that folder, and nothing else in {0}.",
        "Otevřete tu se svými fotkami. Tavrel a vaši agenti uvidí ji, a z {0} nic jiného.",
        way.name,
      )}
      actions={
        <Button tone="main" icon={Check} disabled={!here} onPress={choose}>
          {here ? t("Use “{0}”", "Použít „{0}“", here.name) : t("Use this folder", "Použít tuto složku")}
        </Button>
      }
    >
      {advanced && account.service === "onedrive" && <SharePoint account={account} onChange={onChange} />}
      <Browser load={(folder, cursor) => browseFolders(account.id, folder, cursor)} path={path} onPath={setPath} />
    </Page>
  );
}

/** Connects a cloud folder, in the same way as a channel. Route: `#/promotion/library/connect/SERVICE/ACCOUNT`. */
export function ConnectFolder({ service, id }: { service?: string; id?: string }) {
  const accounts = useAccounts();
  const helper = usePromoter();
  const [chosen, setChosen] = useState<ServiceAccount>();
  const ways = allFolders();
  const way = ways.find((one) => one.id === service);
  const isUnfinished = (account: ServiceAccount) => account.service === service && !account.rootId;
  const before = accounts.find((account) => (id ? account.id === id : isUnfinished(account)));
  if (!way)
    return (
      <Page
        wide
        title={t("Where are your photos?", "Kde máte fotky?")}
        actions={
          <Button icon={ArrowLeft} onPress={openAll}>
            {back().label}
          </Button>
        }
      >
        <WayList ways={ways} onConnect={({ id }) => go("promotion", "library", "connect", id)} />
      </Page>
    );
  if (chosen) return <ChooseFolder key={chosen.driveId} account={chosen} way={way} onChange={setChosen} />;
  return (
    <Connect key={way.id} way={way} before={before} helper={helper} back={back()}>
      {([found], onRefused) => (
        <Page
          title={t("Is this you?", "Jste to vy?")}
          lead={t("Nothing in it has been read yet.", "Zatím se z něj nic nečetlo.")}
        >
          <Card>
            <Entry leading={<NetworkSign framed name={way.id} />} title={found!.name} detail={way.name} />
          </Card>
          <div className={css.answers}>
            <Button
              tone="main"
              icon={Check}
              onPress={async () => {
                const account = await found!.accept();
                if (isAccount(account) && !account.rootId) setChosen(account);
                else openAll();
              }}
            >
              {t("Yes, choose a folder", "Ano, vybrat složku")}
            </Button>
            <Button onPress={() => found!.refuse().then(onRefused)}>{t("No, another account", "Ne, jiný účet")}</Button>
          </div>
        </Page>
      )}
    </Connect>
  );
}
