import { Images } from "lucide-react";
import { useState } from "react";
import { type Preview, act } from "../../bridge/boards";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { TextField } from "../../parts/Field";
import { Problem } from "../../parts/Page";
import { Status } from "../../parts/Status";
import { useAttempt } from "../../parts/useAttempt";
import { t } from "../../texts";
import { throwOn } from "./adding";
import { Offered, addSo, useSmall } from "./Offered";

/** Adds a page, video or picture by its address, or selected pictures of a page. */
export function AddressDialog({ board, onClose }: { board: string; onClose: () => void }) {
  const [typed, setTyped] = useState("");
  const [page, setPage] = useState<Preview>();
  const [chosen, setChosen] = useState<string[]>([]);
  const { small, look } = useSmall();
  const { busy, problem, attempt } = useAttempt();
  const text = typed.trim();
  const address = /^\w+:\/\//.test(text) ? text : `https://${text}`;

  const showPictures = () =>
    attempt(async () => {
      const found = await act("fetchLink", { url: address });
      setPage(found);
      setChosen([]);
      look(found.images);
    });
  const add = () => {
    if (!text) return;
    void throwOn(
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
            {addSo(chosen.length)}
          </Button>
        </>
      }
    >
      <TextField
        quiet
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
      <Offered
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
