import { Archive, ArchiveRestore, Pencil, Pin, PinOff, Tags, Trash2 } from "lucide-react";
import type { Conversation } from "../../bridge/records";
import type { MenuItem } from "../../parts/Menu";
import { t } from "../../texts";
import type { Organizing } from "./Organize";
import { archive, deleteChat, organize } from "./organize";

/** What can be done with a chat, in the list and at its head. */
export function chatMenu(
  chat: Pick<Conversation, "id" | "organization">,
  onOrganize: (what: Organizing["what"]) => void,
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
      onChoose: () => archive(chat),
    },
    null,
    { label: t("Delete", "Smazat"), icon: Trash2, danger: true, onChoose: () => deleteChat(chat.id) },
  ];
}
