import { useEffect, useRef, useState } from "react";
import { type Photo, boardAction } from "../../bridge/boards";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { SearchField } from "../../components/Field";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { Status } from "../../components/Status";
import { t } from "../../texts";
import { addToBoard } from "./addToBoard";
import { OfferedPictures, addPhotosLabel, useThumbnails } from "./OfferedPictures";

/** Search for photos with a free license. Shows the author of each. */
export function PhotosDialog({ board, onClose }: { board: string; onClose: () => void }) {
  const [query, setQuery] = useState("");
  const [found, setFound] = useState<Photo[]>();
  const [problem, setProblem] = useState<unknown>();
  const [isSearching, setSearching] = useState(false);
  const [chosen, setChosen] = useState<Photo[]>([]);
  const { small, loadThumbnails } = useThumbnails();
  const latestSearch = useRef(0);

  const search = async (thisSearch: number) => {
    setSearching(true);
    const answer = await boardAction("searchPhotos", { query }).catch((problem: unknown) => ({ problem }));
    if (thisSearch !== latestSearch.current) return;
    setSearching(false);
    setProblem("problem" in answer ? answer.problem : undefined);
    if ("problem" in answer) return;
    setFound(answer);
    loadThumbnails(answer.map(({ thumbnail }) => thumbnail));
  };
  useEffect(() => {
    const thisSearch = ++latestSearch.current;
    if (query.trim().length < 2) return setSearching(false);
    const timer = setTimeout(() => void search(thisSearch), 500);
    return () => clearTimeout(timer);
  }, [query]);

  // Selected photos stay visible while the user searches for others.
  const shown = [...chosen.filter(({ url }) => !found?.some((photo) => photo.url === url)), ...(found ?? [])];
  const add = () => {
    void addToBoard(
      board,
      chosen.map((photo) => ({ kind: "photo", photo })),
    );
    onClose();
  };
  return (
    <Dialog
      wide
      title={t("Find free photos", "Najít fotky zdarma")}
      onClose={onClose}
      footer={
        <Button tone="main" disabled={chosen.length === 0} onPress={add}>
          {addPhotosLabel(chosen.length)}
        </Button>
      }
    >
      <SearchField label={t("What should they show?", "Co na nich má být?")} value={query} onChange={setQuery} />
      {problem !== undefined && <Problem problem={problem} />}
      {isSearching && <BusyIndicator small label={t("Searching…", "Hledá se…")} />}
      {found?.length === 0 && !isSearching && (
        <Status>
          {t("No free photo shows that. Try other words.", "Takovou fotku zdarma nikdo nenabízí. Zkuste jiná slova.")}
        </Status>
      )}
      <OfferedPictures
        offers={shown.map(({ url, thumbnail, title, author }) => ({
          url,
          small: small[thumbnail],
          name: [title, author].filter(Boolean).join(", "),
          caption: author,
        }))}
        chosen={chosen.map(({ url }) => url)}
        onChange={(urls) => setChosen(urls.flatMap((url) => shown.find((photo) => photo.url === url) ?? []))}
      />
    </Dialog>
  );
}
