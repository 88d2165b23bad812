import { Archive, ArchiveRestore, Download, Pencil, Pin, PinOff, Tags, Trash2 } from "lucide-react";
import { call } from "../../bridge/call";
import type { Conversation } from "../../bridge/records";
import type { MenuItem } from "../../components/Menu";
import { notify } from "../../components/Toast";
import { t } from "../../texts";
import type { OrganizeTarget } from "./OrganizeDialog";
import { toggleArchived, deleteChats, organize } from "./organize";

declare module "../../bridge/commands" {
  interface Results {
    export_conversation: string | null;
  }
}

async function saveAsFile(id: string) {
  const path = await call("export_conversation", { id });
  if (path) notify(t("Saved as {0}", "Uloženo jako {0}", path));
}

/** Returns the menu items for a chat, for the list and the chat's header. */
export function chatMenu(
  chat: Pick<Conversation, "id" | "organization">,
  onOrganize: (what: OrganizeTarget["what"]) => void,
): (MenuItem | null)[] {
  const { pinned, archived } = chat.organization;
  return [
    {
      label: pinned ? t("Unpin", "Odepnout") : t("Pin", "Připnout"),
      icon: pinned ? PinOff : Pin,
      onChoose: () => organize(chat.id, { pinned: !pinned }),
    },
    { label: t("Rename", "Přejmenovat"), icon: Pencil, onChoose: () => onOrganize("title") },
    { label: t("Project and tags", "Projekt a štítky"), icon: Tags, onChoose: () => onOrganize("place") },
    {
      label: archived ? t("Back to the list", "Zpět do seznamu") : t("Archive", "Archivovat"),
      icon: archived ? ArchiveRestore : Archive,
      onChoose: () => toggleArchived(chat),
    },
    { label: t("Save as a file…", "Uložit jako soubor…"), icon: Download, onChoose: () => saveAsFile(chat.id) },
    null,
    { label: t("Delete", "Smazat"), icon: Trash2, danger: true, onChoose: () => deleteChats([chat.id]) },
  ];
}
