import { FolderPlus, Monitor, Plus } from "lucide-react";
import { useState } from "react";
import type { ServiceAccount } from "../../bridge/channels";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { Menu } from "../../components/Menu";
import { NetworkIcon } from "../../components/NetworkIcon";
import { t } from "../../texts";
import { Folder } from "./Folder";
import { useCloudFolders } from "./cloud";

interface Props {
  project: string;
  onFiles: () => Promise<void>;
  onAdd: (files: { name: string; add: () => Promise<unknown> }[]) => void;
}

/** Menu for adding photos from this computer or from a cloud folder. */
export function AddMenu({ project, onFiles, onAdd }: Props) {
  const folders = useCloudFolders(project);
  const [open, setOpen] = useState<ServiceAccount>();
  return (
    <>
      <Menu
        placement="bottom-end"
        items={[
          { label: t("From this computer…", "Z počítače…"), icon: Monitor, onChoose: onFiles },
          ...folders.map((folder) => ({
            label: folder.folderName ?? folder.name,
            hint: folder.status === "authorized" ? folder.name : t("Sign in again", "Znovu přihlásit"),
            picture: <NetworkIcon name={folder.service} />,
            onChoose: () =>
              folder.status === "authorized"
                ? setOpen(folder)
                : navigate("promotion", "library", "connect", folder.service, folder.id),
          })),
          null,
          {
            label: t("Connect a folder in the cloud…", "Připojit složku v cloudu…"),
            hint: "Google Drive, OneDrive, Dropbox",
            icon: FolderPlus,
            onChoose: () => navigate("promotion", "library", "connect"),
          },
        ]}
      >
        <Button tone="main" icon={Plus}>
          {t("Add", "Přidat")}
        </Button>
      </Menu>
      {open && <Folder account={open} onAdd={onAdd} onClose={() => setOpen(undefined)} />}
    </>
  );
}
