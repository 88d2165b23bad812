import { Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import type { Organization } from "../../bridge/records";
import { useStore } from "../../bridge/store";
import { useWorkspace } from "../../bridge/workspace";
import { navigate, deferNavigation } from "../../frame/route";
import { Button, IconButton } from "../../components/Button";
import { SelectionBar } from "../../components/SelectionBar";
import { Menu } from "../../components/Menu";
import { ProjectIcon } from "../../components/ProjectIcon";
import { counted, formatNumber, t } from "../../texts";
import { type ShownChats, clearSelection, selection, deselect } from "./selection";
import { deleteChats, organizeMany } from "./organize";

const movedText = (count: number) =>
  counted(
    count,
    ["{0} chat moved", "{0} chats moved"],
    ["{0} chat přesunut", "{0} chaty přesunuty", "{0} chatů přesunuto"],
  );

const archivedText = (count: number) =>
  counted(
    count,
    ["{0} chat archived", "{0} chats archived"],
    ["{0} chat archivován", "{0} chaty archivovány", "{0} chatů archivováno"],
  );

const unarchivedText = (count: number) =>
  counted(
    count,
    ["{0} chat is back in the list", "{0} chats are back in the list"],
    ["{0} chat je zpět v seznamu", "{0} chaty jsou zpět v seznamu", "{0} chatů je zpět v seznamu"],
  );

interface Props {
  /** The list shows archived chats. */
  archive: boolean;
  items: ShownChats["items"];
  onAll: () => unknown;
}

/** Actions for the selected chats. */
export function ChatSelectionBar({ archive, items, onAll }: Props) {
  const { selected, targetProject } = useStore(selection);
  const projects = useWorkspace(({ projects }) => projects);
  const target = projects.find(({ id }) => id === targetProject);
  const [isWorking, setWorking] = useState(false);
  const change = async (patch: Partial<Organization>, done: (count: number) => string) => {
    setWorking(true);
    const ids = [...selected];
    await organizeMany(ids, patch, done).finally(() => setWorking(false));
    deselect(ids);
  };
  const moveTo = (projectId: string) => change({ projectId }, movedText);
  return (
    <SelectionBar
      count={counted(
        selected.size,
        ["{0} selected", "{0} selected"],
        ["{0} označený", "{0} označené", "{0} označených"],
      )}
      all={
        items.some((entry) => typeof entry === "object" && !selected.has(entry.id))
          ? { label: t("All {0}", "Vše: {0}", formatNumber(items.length)), onPress: onAll }
          : undefined
      }
      below
      onClear={clearSelection}
    >
      {target ? (
        <Button
          tone="main"
          disabled={selected.size === 0}
          onPress={async () => {
            const continueTo = deferNavigation();
            await moveTo(target.id);
            continueTo("projects", target.id);
          }}
        >
          {t("Add to {0}", "Přidat do {0}", target.name)}
        </Button>
      ) : (
        <>
          {projects.length > 0 && (
            <Menu
              items={[
                ...projects.map(({ id, name, icon }) => ({
                  label: name,
                  picture: <ProjectIcon icon={icon} name={name} size={22} />,
                  onChoose: () => moveTo(id),
                })),
                null,
                { label: t("None", "Žádný"), onChoose: () => moveTo("") },
                ...(projects.length > 1
                  ? [
                      {
                        label: t("New project", "Nový projekt"),
                        icon: Plus,
                        onChoose: () => navigate("projects", "new"),
                      },
                    ]
                  : []),
              ]}
            >
              <Button size="small" busy={isWorking}>
                {projects.length > 1 ? t("Move to project", "Do projektu") : t("Move", "Přesunout")}
              </Button>
            </Menu>
          )}
          <Button size="small" onPress={() => change({ archived: !archive }, archive ? unarchivedText : archivedText)}>
            {archive ? t("Back to the list", "Zpět do seznamu") : t("Archive", "Archivovat")}
          </Button>
          <IconButton
            size="small"
            icon={Trash2}
            label={t("Delete", "Smazat")}
            onPress={() => deleteChats([...selected])}
          />
        </>
      )}
    </SelectionBar>
  );
}
