import { Clapperboard, Crop, Image, LayoutGrid, type LucideIcon, PenLine, Trash2 } from "lucide-react";
import { useState } from "react";
import { Button, IconButton } from "../../parts/Button";
import { MarkedBar } from "../../parts/MarkedBar";
import { counted, formatNumber, t } from "../../texts";
import { useAsking } from "./asking";
import { type Kind, mostSources } from "./draft";
import type { Copy, Library } from "./media";
import { openEditor } from "./places";
import { RemoveCopies } from "./RemoveCopies";

/** Returns what can be made of the selected files. */
function waysOf(copies: readonly Copy[]): { kind: Kind; icon: LucideIcon; label: string }[] {
  const photos = copies.filter(({ type }) => type === "image").length;
  const videos = copies.length - photos;
  const fits = copies.length <= mostSources;
  return [
    fits && copies.length > 1 && { kind: "video" as const, icon: Clapperboard, label: t("One video", "Jedno video") },
    fits && videos === 0 && { kind: "photos" as const, icon: Crop, label: t("Formats", "Formáty") },
    videos === 0 &&
      photos > 1 &&
      photos < 10 && { kind: "collage" as const, icon: LayoutGrid, label: t("Collage", "Koláž") },
    videos === 1 && photos === 0 && { kind: "cover" as const, icon: Image, label: t("Cover", "Obálka") },
  ].filter((way) => way !== false);
}

interface Props {
  /** In the order in which they were selected. */
  marked: Copy[];
  /** Number of files that can be selected. */
  all: number;
  library: Library;
  onAll: () => void;
  onClear: () => void;
}

export function Bar({ marked, all, library, onAll, onClear }: Props) {
  const [removing, setRemoving] = useState(false);
  const asking = useAsking(marked[0]?.projectId ?? "");
  return (
    <>
      <MarkedBar
        count={counted(
          marked.length,
          ["{0} selected", "{0} selected"],
          ["{0} označená", "{0} označené", "{0} označených"],
        )}
        all={marked.length < all ? { label: t("All {0}", "Vše: {0}", formatNumber(all)), onPress: onAll } : undefined}
        onClear={onClear}
      >
        {marked.length > mostSources && (
          <small>{t("Videos and formats: up to {0}", "Videa a formáty: nejvýš {0}", formatNumber(mostSources))}</small>
        )}
        {waysOf(marked).map(({ kind, icon, label }) => (
          <Button
            key={kind}
            icon={icon}
            onPress={() =>
              openEditor(
                kind,
                marked.map(({ id }) => id),
              )
            }
          >
            {label}
          </Button>
        ))}
        {asking && (
          <Button tone="main" icon={PenLine} onPress={() => asking.forPost(marked, library.copies ?? [])}>
            {t("Ask {0} for a post", "Příspěvek napíše {0}", asking.writer.name)}
          </Button>
        )}
        <IconButton icon={Trash2} label={t("Remove", "Odebrat")} onPress={() => setRemoving(true)} />
      </MarkedBar>
      {removing && <RemoveCopies copies={marked} library={library} onClose={() => setRemoving(false)} />}
    </>
  );
}
