import { Cloud, FolderSearch } from "lucide-react";
import { call } from "../../bridge/call";
import { useAsync } from "../../bridge/useAsync";
import { workspaceCall } from "../../bridge/workspace";
import { IconButton } from "../../components/Button";
import { Menu } from "../../components/Menu";
import { t } from "../../texts";

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    cloudFolders: { payload: object; result: { name: string; path: string }[] };
  }
}

/**
 * Button that selects the folder of a project. Folders that a cloud service syncs are offered as well, since they are
 * also on the user's other computers.
 */
export function FolderChoice({ onChoose }: { onChoose: (folder: string) => void }) {
  const { value: clouds = [] } = useAsync(() => workspaceCall("cloudFolders", {}), []);
  const choose = async (from?: string) => {
    const folder = await call("choose_file", { purpose: "folder", from });
    if (folder) onChoose(folder);
  };
  const label = t("Choose a folder", "Vybrat složku");
  if (clouds.length === 0)
    return <IconButton size="small" icon={FolderSearch} label={label} onPress={() => choose()} />;
  return (
    <Menu
      placement="bottom-end"
      items={[
        { label: t("On this computer…", "V tomto počítači…"), icon: FolderSearch, onChoose: () => choose() },
        ...clouds.map(({ name, path }) => ({
          label: `${name}…`,
          hint: path,
          icon: Cloud,
          onChoose: () => choose(path),
        })),
      ]}
    >
      <IconButton size="small" icon={FolderSearch} label={label} />
    </Menu>
  );
}
