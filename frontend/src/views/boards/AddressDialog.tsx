import { Images } from "lucide-react";
import { useState } from "react";
import { type LinkPreview, boardAction } from "../../bridge/boards";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Problem } from "../../components/Page";
import { Status } from "../../components/Status";
import { useAttempt } from "../../components/useAttempt";
import { t } from "../../texts";
import { addToBoard } from "./addToBoard";
import { OfferedPictures, addPhotosLabel, useThumbnails } from "./OfferedPictures";

/** Adds a page, video or picture by its address, or selected pictures of a page. */
export function AddressDialog({ board, onClose }: { board: string; onClose: () => void }) {
  const [typed, setTyped] = useState("");
  const [page, setPage] = useState<LinkPreview>();
  const [chosen, setChosen] = useState<string[]>([]);
  const { small, loadThumbnails } = useThumbnails();
  const { busy, problem, attempt } = useAttempt();
  const text = typed.trim();
  const address = /^\w+:\/\//.test(text) ? text : `https://${text}`;

  const showPictures = () =>
    attempt(async () => {
      const found = await boardAction("fetchLink", { url: address });
      setPage(found);
      setChosen([]);
      loadThumbnails(found.images);
    });
  const add = () => {
    if (!text) return;
    void addToBoard(
      board,
      page && chosen.length > 0
        ? chosen.map((url) => ({ kind: "picture address", url, page: page.url }))
        : [{ kind: "address", url: address }],
    );
    onClose();
  };
  const pictures = page?.images.filter((url) => small[url] !== null) ?? [];
  return (
    <Dialog
      wide={pictures.length > 0}
      title={t("Web address", "Webová adresa")}
      lead={t("Of a page, a video or a picture.", "Stránky, videa nebo obrázku.")}
      onClose={onClose}
      onSubmit={add}
      footer={
        <>
          {!page && (
            <Button icon={Images} disabled={!text} busy={busy} onPress={showPictures}>
              {t("Choose its pictures", "Vybrat její obrázky")}
            </Button>
          )}
          <Button tone="main" type="submit" disabled={!text}>
            {addPhotosLabel(chosen.length)}
          </Button>
        </>
      }
    >
      <TextField
        hideLabel
        label={t("Web address", "Webová adresa")}
        placeholder="https://"
        inputMode="url"
        value={typed}
        onChange={(next) => (setTyped(next), setPage(undefined), setChosen([]))}
      />
      {problem !== undefined && <Problem problem={problem} />}
      {page && pictures.length === 0 && (
        <Status>{t("There are no pictures on this page.", "Na téhle stránce žádné obrázky nejsou.")}</Status>
      )}
      <OfferedPictures
        offers={pictures.map((url, index) => ({
          url,
          small: small[url],
          name: t("Picture {0}", "Obrázek {0}", index + 1),
        }))}
        chosen={chosen}
        onChange={setChosen}
      />
    </Dialog>
  );
}
