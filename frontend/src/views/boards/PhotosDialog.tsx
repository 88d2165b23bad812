import { Check } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { type Photo, act } from "../../bridge/boards";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { SearchField } from "../../parts/Field";
import { Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { Status } from "../../parts/Status";
import { rove } from "../../parts/roving";
import { counted, t } from "../../texts";
import { throwOn } from "./adding";
import css from "./boards.module.css";

interface Found {
  photos: Photo[];
  /** The photos in small, by their addresses. */
  small: Record<string, string>;
}

async function search(query: string): Promise<Found> {
  const photos = await act("searchPhotos", { query });
  const small = await act("previews", { urls: photos.map(({ thumbnail }) => thumbnail) });
  // What can't be shown can't be added either.
  return { photos: photos.filter(({ thumbnail }) => small[thumbnail]), small };
}

/** Photos that everybody may use, each with its author. */
export function PhotosDialog({ board, onClose }: { board: string; onClose: () => void }) {
  const [query, setQuery] = useState("");
  const [found, setFound] = useState<Found>();
  const [problem, setProblem] = useState<unknown>();
  const [isSearching, setSearching] = useState(false);
  const [chosen, setChosen] = useState<Photo[]>([]);
  const turn = useRef(0);

  useEffect(() => {
    const mine = ++turn.current;
    const words = query.trim();
    if (words.length < 2) return setSearching(false);
    const look = async () => {
      setSearching(true);
      const answer = await search(words).then(
        (found) => ({ found }),
        (problem: unknown) => ({ problem }),
      );
      if (mine !== turn.current) return;
      setSearching(false);
      setProblem("problem" in answer ? answer.problem : undefined);
      if ("found" in answer) setFound(answer.found);
    };
    const timer = setTimeout(look, 500);
    return () => clearTimeout(timer);
  }, [query]);

  const isChosen = (photo: Photo) => chosen.some(({ url }) => url === photo.url);
  const press = (photo: Photo) =>
    setChosen((all) => (isChosen(photo) ? all.filter(({ url }) => url !== photo.url) : [...all, photo]));
  const add = () => {
    void throwOn(
      board,
      chosen.map((photo) => ({ kind: "photo", photo })),
    );
    onClose();
  };
  // What was chosen stays in view while the person searches for something else.
  const shown = [
    ...chosen.filter((photo) => !found?.photos.some(({ url }) => url === photo.url)),
    ...(found?.photos ?? []),
  ];
  const pictures = useRef<Record<string, string>>({});
  Object.assign(pictures.current, found?.small);
  return (
    <Dialog
      wide
      title={t("Find free photos", "Najít volné fotky")}
      onClose={onClose}
      footer={
        <Button tone="main" disabled={chosen.length === 0} onPress={add}>
          {chosen.length === 0
            ? t("Add", "Přidat")
            : counted(
                chosen.length,
                ["Add {0} photo", "Add {0} photos"],
                ["Přidat {0} fotku", "Přidat {0} fotky", "Přidat {0} fotek"],
              )}
        </Button>
      }
    >
      <SearchField label={t("What should they show?", "Co na nich má být?")} value={query} onChange={setQuery} />
      {problem !== undefined && <Problem problem={problem} />}
      {isSearching && shown.length === 0 && <Working small label={t("Searching…", "Hledá se…")} />}
      {found?.photos.length === 0 && !isSearching && (
        <Status>
          {t("No free photo shows that. Try other words.", "Takovou volnou fotku nikdo nemá. Zkuste jiná slova.")}
        </Status>
      )}
      <ul
        role="list"
        className={css.photos}
        aria-busy={isSearching}
        onKeyDown={(event) => event.key.length > 1 && rove(event, "button", "grid")}
      >
        {shown.map((photo) => (
          <li key={photo.url}>
            <button
              type="button"
              role="checkbox"
              aria-checked={isChosen(photo)}
              aria-label={[photo.title, photo.author].filter(Boolean).join(", ")}
              onClick={() => press(photo)}
            >
              <img src={pictures.current[photo.thumbnail]} alt="" draggable={false} />
              {isChosen(photo) && <Check aria-hidden />}
            </button>
            <small>{photo.author}</small>
          </li>
        ))}
      </ul>
    </Dialog>
  );
}
