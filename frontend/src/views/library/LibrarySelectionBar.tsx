import { Clapperboard, Crop, Image, LayoutGrid, type LucideIcon, PenLine, Trash2 } from "lucide-react";
import { useState } from "react";
import { Button, IconButton } from "../../components/Button";
import { SelectionBar } from "../../components/SelectionBar";
import { counted, formatNumber, t } from "../../texts";
import { useAgentRequests } from "./agentRequests";
import { type Kind, maxSources } from "./draft";
import type { LibraryCopy, Library } from "./media";
import { openEditor } from "./navigation";
import { RemoveCopies } from "./RemoveCopies";

/** Returns what can be made of the selected files. */
function possibleMedia(copies: readonly LibraryCopy[]): { kind: Kind; icon: LucideIcon; label: string }[] {
  const photos = copies.filter(({ type }) => type === "image").length;
  const videos = copies.length - photos;
  const fits = copies.length <= maxSources;
  return [
    fits && copies.length > 1 && { kind: "video" as const, icon: Clapperboard, label: t("One video", "Jedno video") },
    fits && videos === 0 && { kind: "photos" as const, icon: Crop, label: t("Formats", "Formáty") },
    videos === 0 &&
      photos > 1 &&
      photos < 10 && { kind: "collage" as const, icon: LayoutGrid, label: t("Collage", "Koláž") },
    videos === 1 && photos === 0 && { kind: "cover" as const, icon: Image, label: t("Cover", "Obálka") },
  ].filter((option) => option !== false);
}

interface Props {
  /** In the order in which they were selected. */
  selected: LibraryCopy[];
  /** Number of files that can be selected. */
  all: number;
  library: Library;
  onAll: () => void;
  onClear: () => void;
}

export function LibrarySelectionBar({ selected, all, library, onAll, onClear }: Props) {
  const [removing, setRemoving] = useState(false);
  const agentRequests = useAgentRequests(selected[0]?.projectId ?? "");
  return (
    <>
      <SelectionBar
        count={counted(
          selected.length,
          ["{0} selected", "{0} selected"],
          ["{0} označená", "{0} označené", "{0} označených"],
        )}
        all={selected.length < all ? { label: t("All {0}", "Vše: {0}", formatNumber(all)), onPress: onAll } : undefined}
        onClear={onClear}
      >
        {selected.length > maxSources && (
          <small>{t("Videos and formats: up to {0}", "Videa a formáty: nejvýš {0}", formatNumber(maxSources))}</small>
        )}
        {possibleMedia(selected).map(({ kind, icon, label }) => (
          <Button
            key={kind}
            icon={icon}
            onPress={() =>
              openEditor(
                kind,
                selected.map(({ id }) => id),
              )
            }
          >
            {label}
          </Button>
        ))}
        {agentRequests && (
          <Button tone="main" icon={PenLine} onPress={() => agentRequests.askForPost(selected, library.copies ?? [])}>
            {t("Ask {0} for a post", "Příspěvek napíše {0}", agentRequests.writer.name)}
          </Button>
        )}
        <IconButton icon={Trash2} label={t("Remove", "Odebrat")} onPress={() => setRemoving(true)} />
      </SelectionBar>
      {removing && <RemoveCopies copies={selected} library={library} onClose={() => setRemoving(false)} />}
    </>
  );
}
