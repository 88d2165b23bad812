import { useEffect, useRef, useState } from "react";
import { type Photo, act } from "../../bridge/boards";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { SearchField } from "../../parts/Field";
import { Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { Status } from "../../parts/Status";
import { t } from "../../texts";
import { throwOn } from "./adding";
import { Offered, addSo, useSmall } from "./Offered";

/** Search for photos with a free license. Shows the author of each. */
export function PhotosDialog({ board, onClose }: { board: string; onClose: () => void }) {
  const [query, setQuery] = useState("");
  const [found, setFound] = useState<Photo[]>();
  const [problem, setProblem] = useState<unknown>();
  const [isSearching, setSearching] = useState(false);
  const [chosen, setChosen] = useState<Photo[]>([]);
  const { small, look } = useSmall();
  const turn = useRef(0);

  const search = async (mine: number) => {
    setSearching(true);
    const answer = await act("searchPhotos", { query }).catch((problem: unknown) => ({ problem }));
    if (mine !== turn.current) return;
    setSearching(false);
    setProblem("problem" in answer ? answer.problem : undefined);
    if ("problem" in answer) return;
    setFound(answer);
    look(answer.map(({ thumbnail }) => thumbnail));
  };
  useEffect(() => {
    const mine = ++turn.current;
    if (query.trim().length < 2) return setSearching(false);
    const timer = setTimeout(() => void search(mine), 500);
    return () => clearTimeout(timer);
  }, [query]);

  // Selected photos stay visible while the user searches for others.
  const shown = [...chosen.filter(({ url }) => !found?.some((photo) => photo.url === url)), ...(found ?? [])];
  const add = () => {
    void throwOn(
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
          {addSo(chosen.length)}
        </Button>
      }
    >
      <SearchField label={t("What should they show?", "Co na nich má být?")} value={query} onChange={setQuery} />
      {problem !== undefined && <Problem problem={problem} />}
      {isSearching && <Working small label={t("Searching…", "Hledá se…")} />}
      {found?.length === 0 && !isSearching && (
        <Status>
          {t("No free photo shows that. Try other words.", "Takovou fotku zdarma nikdo nenabízí. Zkuste jiná slova.")}
        </Status>
      )}
      <Offered
        offers={shown.map(({ url, thumbnail, title, author }) => ({
          url,
          small: small[thumbnail],
          name: [title, author].filter(Boolean).join(", "),
          below: author,
        }))}
        chosen={chosen.map(({ url }) => url)}
        onChange={(urls) => setChosen(urls.flatMap((url) => shown.find((photo) => photo.url === url) ?? []))}
      />
    </Dialog>
  );
}
