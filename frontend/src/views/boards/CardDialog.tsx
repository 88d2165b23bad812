import { ChevronLeft, ChevronRight, FolderInput, Trash2 } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef } from "react";
import { type Board, type Card, type Kind, act, largePicture, useBoards } from "../../bridge/boards";
import { useUnsaved } from "../../bridge/drafts";
import { Button, IconButton } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { Menu } from "../../parts/Menu";
import { Problem } from "../../parts/Page";
import { giveUp } from "../../parts/giveUp";
import { useAttempt } from "../../parts/useAttempt";
import { inShort, t } from "../../texts";
import { newest } from "./adding";
import { Unloaded } from "./Card";
import { Fields } from "./Fields";
import { kindNames } from "./kinds";
import { openBoard } from "./places";
import { removeCard } from "./removing";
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
    await act("moveCard", { boardId: board.id, to, id: card });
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
  const { draft, changes, change, forget } = useUnsaved(`boards/${board.id}/${id}`, card ?? ({} as Card), true);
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
    forget();
    close();
  }, [card]);
  if (!card) return null;

  const save = async () => {
    if (Object.keys(changes).length > 0) await act("saveCard", { boardId: board.id, card: { id, ...changes } });
    forget(changes);
  };
  const saveAnd = (goOn: () => void) => attempt(() => save().then(goOn));
  const go = (step: number) => saveAnd(() => openBoard(board.id, cards[(at + step + cards.length) % cards.length]!.id));
  const finish = () => saveAnd(() => close());
  const steer = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!step || event.altKey || (event.target as HTMLElement).closest("input, textarea, [role=menu]")) return;
    event.preventDefault();
    go(step);
  };
  return (
    <div onKeyDown={steer}>
      <Dialog
        wide={Boolean(card.image)}
        title={kindNames[card.kind]()}
        // After a failed save, the dialog can still be closed. The changes are kept for the next time.
        onClose={() => (problem === undefined ? finish() : close())}
        onSubmit={finish}
        footer={
          <>
            <span className={css.steps}>
              <IconButton icon={ChevronLeft} label={t("Previous card", "Předchozí karta")} onPress={() => go(-1)} />
              <IconButton icon={ChevronRight} label={t("Next card", "Další karta")} onPress={() => go(1)} />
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
          aria-label={inShort(card.title || card.note || "") || kindNames[card.kind]()}
          className={css.opened}
          data-picture={Boolean(card.image) || undefined}
          tabIndex={-1}
          data-first
        >
          {card.image && (
            <figure>
              <img
                key={card.image}
                src={largePicture(card.image)}
                alt={card.title || card.note || t("Picture", "Obrázek")}
                style={{ aspectRatio: `${card.width ?? 4} / ${card.height ?? 3}` }}
              />
            </figure>
          )}
          <div>
            {problem !== undefined && <Problem problem={problem} />}
            <Fields card={draft} palette={board.palette} onChange={change} />
            {card.unloaded && <Unloaded board={board.id} card={card} />}
          </div>
        </div>
      </Dialog>
    </div>
  );
}

interface NewProps {
  board: Board;
  kind: Kind;
  onOpen: () => void;
  onClose: () => void;
}

/** Form for a new card, which is added to the board when saved. */
export function NewCard({ board, kind, onOpen, onClose }: NewProps) {
  const place = `boards/${board.id}/new/${kind}`;
  const first: Card = { id: "", kind, ...(kind === "colors" && { colors: board.palette }) };
  const { draft, change, forget } = useUnsaved(place, first);
  const { busy, problem, attempt } = useAttempt();
  const add = () =>
    attempt(async () => {
      newest.set((await act("saveCard", { boardId: board.id, card: draft })).id);
      forget();
      onClose();
    });
  return (
    <Dialog
      title={kindNames[kind]()}
      onClose={() => (giveUp(place, onOpen), onClose())}
      onSubmit={add}
      footer={
        <Button tone="main" type="submit" busy={busy}>
          {t("Add", "Přidat")}
        </Button>
      }
    >
      {problem !== undefined && <Problem problem={problem} />}
      <Fields card={draft} palette={board.palette} onChange={change} />
    </Dialog>
  );
}
