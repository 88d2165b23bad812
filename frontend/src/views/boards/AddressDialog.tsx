import { useState } from "react";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { TextField } from "../../parts/Field";
import { t } from "../../texts";
import { throwOn } from "./adding";

/** A page, a video or a picture by its address. */
export function AddressDialog({ board, onClose }: { board: string; onClose: () => void }) {
  const [typed, setTyped] = useState("");
  const add = () => {
    const text = typed.trim();
    if (!text) return;
    const url = /^\w+:\/\//.test(text) ? text : `https://${text}`;
    void throwOn(board, [{ kind: "address", url }]);
    onClose();
  };
  return (
    <Dialog
      title={t("Web address", "Webová adresa")}
      lead={t("Of a page, a video or a picture.", "Stránky, videa nebo obrázku.")}
      onClose={onClose}
      onSubmit={add}
      footer={
        <Button tone="main" type="submit" disabled={!typed.trim()}>
          {t("Add", "Přidat")}
        </Button>
      }
    >
      <TextField
        quiet
        label={t("Web address", "Webová adresa")}
        placeholder="https://"
        inputMode="url"
        value={typed}
        onChange={setTyped}
      />
    </Dialog>
  );
}
