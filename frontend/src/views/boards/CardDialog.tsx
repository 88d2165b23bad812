import { ChevronLeft, ChevronRight, FolderInput, Trash2 } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef } from "react";
import { type Board, type Card, type CardKind, boardAction, largePictureUrl, useBoards } from "../../bridge/boards";
import { useUnsaved } from "../../bridge/drafts";
import { Button, IconButton } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { Menu } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { discardUnsaved } from "../../components/discardUnsaved";
import { useAttempt } from "../../components/useAttempt";
import { truncate, t } from "../../texts";
import { newestCard } from "./addToBoard";
import { UnloadedPicture } from "./Card";
import { CardFields } from "./CardFields";
import { kindNames } from "./kinds";
import { openBoard } from "./navigation";
import { removeCard } from "./removedCards";
import css from "./boards.module.css";

interface MoveProps {
  board: Board;
  card: string;
  isSmall: boolean;
  /** Saves pending changes before the card is moved. */
  save: () => Promise<void>;
}

function MoveTo({ board, card, isSmall, save }: MoveProps) {
  const others = useBoards().value?.filter(({ id }) => id !== board.id) ?? [];
  if (others.length === 0) return null;
  const move = async (to: string) => {
    await save();
    await boardAction("moveCard", { boardId: board.id, to, id: card });
    openBoard(board.id);
  };
  const label = t("Move to another board", "Přesunout na jinou nástěnku");
  return (
    <Menu items={others.map(({ id, name }) => ({ label: name, onChoose: () => move(id) }))}>
      {isSmall ? (
        <IconButton icon={FolderInput} label={label} />
      ) : (
        <Button tone="quiet" icon={FolderInput}>
          {label}
        </Button>
      )}
    </Menu>
  );
}

interface Props {
  board: Board;
  /** The visible cards, in order. */
  cards: readonly Card[];
  id: string;
}

/** Shows a card for editing. The arrow keys open the previous or next one. */
export function CardDialog({ board, cards, id }: Props) {
  const at = cards.findIndex((card) => card.id === id);
  const card = cards[at];
  const { draft, changes, change, discard } = useUnsaved(`boards/${board.id}/${id}`, card ?? ({} as Card), true);
  const { busy, problem, attempt } = useAttempt();
  /** Closes the dialog and focuses the card that was viewed last. */
  const close = (at = id) => {
    openBoard(board.id);
    requestAnimationFrame(() => document.querySelector<HTMLElement>(`[data-id="${at}"] > [data-card]`)?.focus());
  };
  const remove = () => {
    close((cards[at + 1] ?? cards[at - 1])?.id);
    removeCard(board.id, id);
  };
  const content = useRef<HTMLDivElement>(null);
  useEffect(() => content.current?.focus(), [id]);
  // A link in an agent's note can lead to a deleted card.
  useEffect(() => {
    if (card) return;
    discard();
    close();
  }, [card]);
  if (!card) return null;

  const save = async () => {
    if (Object.keys(changes).length > 0) await boardAction("saveCard", { boardId: board.id, card: { id, ...changes } });
    discard(changes);
  };
  const saveThen = (next: () => void) => attempt(() => save().then(next));
  const openNeighbor = (step: number) =>
    saveThen(() => openBoard(board.id, cards[(at + step + cards.length) % cards.length]!.id));
  const saveAndClose = () => saveThen(() => close());
  const handleArrowKeys = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!step || event.altKey || (event.target as HTMLElement).closest("input, textarea, [role=menu]")) return;
    event.preventDefault();
    openNeighbor(step);
  };
  return (
    <div onKeyDown={handleArrowKeys}>
      <Dialog
        wide={Boolean(card.image)}
        title={kindNames[card.kind]()}
        // After a failed save, the dialog can still be closed. The changes are kept for the next time.
        onClose={() => (problem === undefined ? saveAndClose() : close())}
        onSubmit={saveAndClose}
        footer={
          <>
            <span className={css.steps}>
              <IconButton
                icon={ChevronLeft}
                label={t("Previous card", "Předchozí karta")}
                onPress={() => openNeighbor(-1)}
              />
              <IconButton icon={ChevronRight} label={t("Next card", "Další karta")} onPress={() => openNeighbor(1)} />
            </span>
            <Button tone="quiet" icon={Trash2} onPress={remove}>
              {t("Remove", "Odebrat")}
            </Button>
            <MoveTo board={board} card={id} isSmall={!card.image} save={save} />
            <Button tone="main" type="submit" busy={busy}>
              {t("Save", "Uložit")}
            </Button>
          </>
        }
      >
        <div
          key={id}
          ref={content}
          role="region"
          aria-label={truncate(card.title || card.note || "") || kindNames[card.kind]()}
          className={css.opened}
          data-picture={Boolean(card.image) || undefined}
          tabIndex={-1}
          data-first
        >
          {card.image && (
            <figure>
              <img
                key={card.image}
                src={largePictureUrl(card.image)}
                alt={card.title || card.note || t("Picture", "Obrázek")}
                style={{ aspectRatio: `${card.width ?? 4} / ${card.height ?? 3}` }}
              />
            </figure>
          )}
          <div>
            {problem !== undefined && <Problem problem={problem} />}
            <CardFields card={draft} palette={board.palette} onChange={change} />
            {card.unloaded && <UnloadedPicture board={board.id} card={card} />}
          </div>
        </div>
      </Dialog>
    </div>
  );
}

interface NewProps {
  board: Board;
  kind: CardKind;
  onOpen: () => void;
  onClose: () => void;
}

/** Form for a new card, which is added to the board when saved. */
export function NewCard({ board, kind, onOpen, onClose }: NewProps) {
  const draftKey = `boards/${board.id}/new/${kind}`;
  const first: Card = { id: "", kind, ...(kind === "colors" && { colors: board.palette }) };
  const { draft, change, discard } = useUnsaved(draftKey, first);
  const { busy, problem, attempt } = useAttempt();
  const add = () =>
    attempt(async () => {
      newestCard.set((await boardAction("saveCard", { boardId: board.id, card: draft })).id);
      discard();
      onClose();
    });
  return (
    <Dialog
      title={kindNames[kind]()}
      onClose={() => (discardUnsaved(draftKey, onOpen), onClose())}
      onSubmit={add}
      footer={
        <Button tone="main" type="submit" busy={busy}>
          {t("Add", "Přidat")}
        </Button>
      }
    >
      {problem !== undefined && <Problem problem={problem} />}
      <CardFields card={draft} palette={board.palette} onChange={change} />
    </Dialog>
  );
}
