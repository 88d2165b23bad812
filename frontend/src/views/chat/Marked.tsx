import { Plus, Trash2 } from "lucide-react";
import { useState } from "react";
import type { Organization } from "../../bridge/records";
import { useStore } from "../../bridge/store";
import { useWorkspace } from "../../bridge/workspace";
import { go, wayOn } from "../../frame/place";
import { Button, IconButton } from "../../parts/Button";
import { MarkedBar } from "../../parts/MarkedBar";
import { Menu } from "../../parts/Menu";
import { ProjectIcon } from "../../parts/ProjectIcon";
import { counted, formatNumber, t } from "../../texts";
import { type Shown, endMarking, marking, unmark } from "./marking";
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

const backText = (count: number) =>
  counted(
    count,
    ["{0} chat is back in the list", "{0} chats are back in the list"],
    ["{0} chat je zpět v seznamu", "{0} chaty jsou zpět v seznamu", "{0} chatů je zpět v seznamu"],
  );

interface Props {
  /** The list shows archived chats. */
  archive: boolean;
  items: Shown["items"];
  onAll: () => unknown;
}

/** Actions for the selected chats. */
export function Marked({ archive, items, onAll }: Props) {
  const { marked, into } = useStore(marking);
  const projects = useWorkspace(({ projects }) => projects);
  const target = projects.find(({ id }) => id === into);
  const [isWorking, setWorking] = useState(false);
  const change = async (patch: Partial<Organization>, done: (count: number) => string) => {
    setWorking(true);
    const ids = [...marked];
    await organizeMany(ids, patch, done).finally(() => setWorking(false));
    unmark(ids);
  };
  const moveTo = (projectId: string) => change({ projectId }, movedText);
  return (
    <MarkedBar
      count={counted(marked.size, ["{0} selected", "{0} selected"], ["{0} označený", "{0} označené", "{0} označených"])}
      all={
        items.some((entry) => typeof entry === "object" && !marked.has(entry.id))
          ? { label: t("All {0}", "Vše: {0}", formatNumber(items.length)), onPress: onAll }
          : undefined
      }
      below
      onClear={endMarking}
    >
      {target ? (
        <Button
          tone="main"
          disabled={marked.size === 0}
          onPress={async () => {
            const goOn = wayOn();
            await moveTo(target.id);
            goOn("projects", target.id);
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
                  ? [{ label: t("New project", "Nový projekt"), icon: Plus, onChoose: () => go("projects", "new") }]
                  : []),
              ]}
            >
              <Button size="small" busy={isWorking}>
                {projects.length > 1 ? t("Move to project", "Do projektu") : t("Move", "Přesunout")}
              </Button>
            </Menu>
          )}
          <Button size="small" onPress={() => change({ archived: !archive }, archive ? backText : archivedText)}>
            {archive ? t("Back to the list", "Zpět do seznamu") : t("Archive", "Archivovat")}
          </Button>
          <IconButton
            size="small"
            icon={Trash2}
            label={t("Delete", "Smazat")}
            onPress={() => deleteChats([...marked])}
          />
        </>
      )}
    </MarkedBar>
  );
}
