import { Flag, Globe, ImagePlus, ImageUp, Palette, Plus, Quote, StickyNote, Type } from "lucide-react";
import { useState } from "react";
import type { Board, Kind } from "../../bridge/boards";
import { call } from "../../bridge/call";
import { Button } from "../../parts/Button";
import { Menu } from "../../parts/Menu";
import { t } from "../../texts";
import { AddressDialog } from "./AddressDialog";
import { throwOn } from "./adding";
import { NewCard } from "./CardDialog";
import { kindNames } from "./kinds";
import { PhotosDialog } from "./PhotosDialog";

const written = { note: StickyNote, goal: Flag, quote: Quote, word: Type, colors: Palette } as const;

/** Menu for adding to a board, besides dropping and pasting. */
export function Add({ board }: { board: Board }) {
  const [dialog, setDialog] = useState<"photos" | "address" | keyof typeof written>();
  const close = () => setDialog(undefined);
  const addFiles = async () => {
    const paths = await call("choose_files", { purpose: "photo" });
    void throwOn(
      board.id,
      paths.map((path) => ({ kind: "file", path })),
    );
  };
  return (
    <>
      <Menu
        placement="bottom-end"
        items={[
          { label: t("Pictures from this computer", "Obrázky z počítače"), icon: ImageUp, onChoose: addFiles },
          {
            label: t("Find free photos", "Najít fotky zdarma"),
            icon: ImagePlus,
            onChoose: () => setDialog("photos"),
          },
          { label: t("Web address", "Webová adresa"), icon: Globe, onChoose: () => setDialog("address") },
          null,
          ...(Object.keys(written) as (keyof typeof written)[]).map((kind) => ({
            label: kindNames[kind](),
            icon: written[kind],
            onChoose: () => setDialog(kind),
          })),
        ]}
      >
        <Button tone="main" icon={Plus}>
          {t("Add", "Přidat")}
        </Button>
      </Menu>
      {dialog === "photos" && <PhotosDialog board={board.id} onClose={close} />}
      {dialog === "address" && <AddressDialog board={board.id} onClose={close} />}
      {dialog && dialog in written && (
        <NewCard board={board} kind={dialog as Kind} onOpen={() => setDialog(dialog)} onClose={close} />
      )}
    </>
  );
}
