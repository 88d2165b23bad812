import { Flag, Globe, ImagePlus, ImageUp, Palette, Plus, Quote, StickyNote, Type } from "lucide-react";
import { useState } from "react";
import type { Board, CardKind } from "../../bridge/boards";
import { call } from "../../bridge/call";
import { Button } from "../../components/Button";
import { Menu } from "../../components/Menu";
import { t } from "../../texts";
import { AddressDialog } from "./AddressDialog";
import { addToBoard } from "./addToBoard";
import { NewCard } from "./CardDialog";
import { kindNames } from "./kinds";
import { PhotosDialog } from "./PhotosDialog";

const textCardIcons = { note: StickyNote, goal: Flag, quote: Quote, word: Type, colors: Palette } as const;

/** Menu for adding to a board, besides dropping and pasting. */
export function AddMenu({ board }: { board: Board }) {
  const [dialog, setDialog] = useState<"photos" | "address" | keyof typeof textCardIcons>();
  const close = () => setDialog(undefined);
  const addFiles = async () => {
    const paths = await call("choose_files", { purpose: "photo" });
    void addToBoard(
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
          ...(Object.keys(textCardIcons) as (keyof typeof textCardIcons)[]).map((kind) => ({
            label: kindNames[kind](),
            icon: textCardIcons[kind],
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
      {dialog && dialog in textCardIcons && (
        <NewCard board={board} kind={dialog as CardKind} onOpen={() => setDialog(dialog)} onClose={close} />
      )}
    </>
  );
}
