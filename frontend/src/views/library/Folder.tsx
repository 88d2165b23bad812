import { ArrowLeft, Folder as FolderIcon } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { type ServiceAccount, useServiceAccounts } from "../../bridge/channels";
import {
  type CloudItem,
  type CloudPage,
  disconnectFolder,
  importFromFolder,
  listFolder,
} from "../../bridge/serviceAccounts";
import { refreshWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { Row } from "../../components/Row";
import { notify } from "../../components/Toast";
import { counted, formatBytes, t } from "../../texts";
import { useFolderListing } from "./cloud";
import css from "./library.module.css";

/** End of the loaded part of the list. Loads more when the user scrolls near it. */
function LoadMoreMarker({ onVisible }: { onVisible: () => void }) {
  const end = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const watch = new IntersectionObserver(([seen]) => seen!.isIntersecting && onVisible());
    watch.observe(end.current!);
    return () => watch.disconnect();
  }, []);
  return (
    <div className={css.end}>
      <div ref={end} />
    </div>
  );
}

/** Tells what a folder contains besides the items that are shown. */
function FolderNotes({ photos, phonePhotos, isEmpty }: { photos: number; phonePhotos: number; isEmpty: boolean }) {
  if (photos + phonePhotos === 0) return isEmpty && <p>{t("This folder is empty.", "Nic tu není.")}</p>;
  return (
    <>
      {photos > 0 && (
        <p>
          {counted(
            photos,
            ["There is {0} photo or video in this folder.", "There are {0} photos and videos in this folder."],
            [
              "V této složce je {0} fotka nebo video.",
              "V této složce jsou {0} fotky a videa.",
              "V této složce je {0} fotek a videí.",
            ],
          )}
        </p>
      )}
      {phonePhotos > 0 && (
        <p>
          {counted(
            phonePhotos,
            ["{0} iPhone photo (HEIC) can't be added from here.", "{0} iPhone photos (HEIC) can't be added from here."],
            [
              "{0} fotka z iPhonu (HEIC) odsud přidat nejde.",
              "{0} fotky z iPhonu (HEIC) odsud přidat nejdou.",
              "{0} fotek z iPhonu (HEIC) odsud přidat nejde.",
            ],
          )}{" "}
          {t("Use “Add” to bring them from this computer.", "Z počítače je vezme „Přidat“.")}
        </p>
      )}
    </>
  );
}

interface FolderBrowserProps {
  load: (folder?: string, cursor?: string) => Promise<CloudPage>;
  path: readonly CloudItem[];
  onPath: (path: readonly CloudItem[]) => void;
  /** Renders a file. Without it, only folders are shown. */
  file?: (item: CloudItem) => ReactNode;
}

/** Lets the user browse a cloud folder and its subfolders. */
export function FolderBrowser({ load, path, onPath, file }: FolderBrowserProps) {
  const { items, phonePhotos, isLoading, cursor, problem, loadMore } = useFolderListing(load, path.at(-1)?.id);
  const shown = items.filter(({ folder }) => folder || file);
  return (
    <div className={css.folder}>
      {path.length > 0 && (
        <Row leading={<ArrowLeft aria-hidden />} title={t("Back", "Zpět")} onPress={() => onPath(path.slice(0, -1))} />
      )}
      {shown.map((item) =>
        item.folder ? (
          <Row
            key={item.id}
            leading={<FolderIcon aria-hidden />}
            title={item.name}
            onPress={() => onPath([...path, item])}
          />
        ) : (
          file!(item)
        ),
      )}
      {isLoading ? (
        <BusyIndicator small label={t("Looking into the folder…", "Otevírá se složka…")} />
      ) : problem !== undefined ? (
        <Problem problem={problem} onRetry={loadMore} />
      ) : cursor ? (
        <LoadMoreMarker key={cursor} onVisible={loadMore} />
      ) : (
        <FolderNotes
          photos={file ? 0 : items.length - shown.length}
          phonePhotos={phonePhotos}
          isEmpty={shown.length === 0}
        />
      )}
    </div>
  );
}

interface Props {
  account: ServiceAccount;
  onAdd: (files: { name: string; add: () => Promise<unknown> }[]) => void;
  onClose: () => void;
}

/** Photos and videos in the user's cloud folder. Copies of the selected ones are added to the library. */
export function Folder({ account, onAdd, onClose }: Props) {
  const [path, setPath] = useState<readonly CloudItem[]>([]);
  const [selected, setSelected] = useState<readonly CloudItem[]>([]);
  // An error can mean that the sign-in has ended. load() refreshes the workspace, so the status is current.
  const isSignedOut = useServiceAccounts().find(({ id }) => id === account.id)?.status !== "authorized";
  const load = (folder?: string, cursor?: string) =>
    listFolder(account.id, folder, cursor).catch(async (problem) => {
      await refreshWorkspace();
      throw problem;
    });
  const isSelected = ({ id }: CloudItem) => selected.some((one) => one.id === id);
  const add = () => {
    onAdd(selected.map(({ id, name }) => ({ name, add: () => importFromFolder(account.id, id) })));
    onClose();
  };
  const disconnect = async () => {
    await disconnectFolder(account);
    notify(t("“{0}” is disconnected", "„{0}“ je odpojený", account.folderName ?? account.name));
    onClose();
  };
  return (
    <Dialog
      title={path.at(-1)?.name ?? account.folderName ?? account.name}
      onClose={onClose}
      onSubmit={() => selected.length > 0 && add()}
      footer={
        <>
          <Button tone="quiet" onPress={disconnect}>
            {t("Disconnect", "Odpojit")}
          </Button>
          <Button type="submit" tone="main" disabled={selected.length === 0}>
            {selected.length === 0
              ? t("Add", "Přidat")
              : counted(
                  selected.length,
                  ["Add {0} file", "Add {0} files"],
                  ["Přidat {0} soubor", "Přidat {0} soubory", "Přidat {0} souborů"],
                )}
          </Button>
        </>
      }
    >
      <FolderBrowser
        load={load}
        path={path}
        onPath={setPath}
        file={(item) => (
          <label key={item.id} className={css.file}>
            <input
              type="checkbox"
              checked={isSelected(item)}
              onChange={() =>
                setSelected(isSelected(item) ? selected.filter(({ id }) => id !== item.id) : [...selected, item])
              }
            />
            <span>{item.name}</span>
            <small>{formatBytes(item.bytes)}</small>
          </label>
        )}
      />
      {isSignedOut && (
        <div>
          <Button tone="main" onPress={() => navigate("promotion", "library", "connect", account.service, account.id)}>
            {t("Sign in again", "Znovu přihlásit")}
          </Button>
        </div>
      )}
    </Dialog>
  );
}
