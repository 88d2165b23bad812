import { trackAddition } from "../../bridge/pendingAdditions";
import { type Card, type Photo, type CardPosition, boardAction, hostOf, whenBoardsReloaded } from "../../bridge/boards";
import { BackendError } from "../../bridge/call";
import { createStore } from "../../bridge/store";
import { report } from "../../components/Toast";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { phonePhoto, toJpeg } from "../chat/attachments";
import type { DroppedItem } from "./droppedItems";

/** Drop position: before a card, or at a place on a board with free placement. */
export interface DropPosition {
  before?: string;
  position?: CardPosition;
}

/** An item that is being added to a board. */
export interface PendingItem extends DropPosition {
  id: string;
  board: string;
  item: DroppedItem;
  /** Id of the created card, which is hidden until it is complete and in its place. */
  card?: string;
  problem?: unknown;
}

export const pendingItems = createStore<PendingItem[]>([]);

/** Id of the card that the user has added last. The board scrolls to it, since new cards are at the end by default. */
export const newestCard = createStore("");

const updatePending = (id: string, changes: Partial<PendingItem>) =>
  pendingItems.set((all) => all.map((one) => (one.id === id ? { ...one, ...changes } : one)));
const removePending = (id: string) => pendingItems.set((all) => all.filter((one) => one.id !== id));

/**
 * Dismisses a failed item. Also dismisses the board's files that failed for the same reason, since a dropped folder can
 * contain many.
 */
export const dismissFailed = (one: PendingItem) =>
  pendingItems.set((all) =>
    all.filter(
      ({ id, board, item, problem }) =>
        id !== one.id &&
        !(board === one.board && item.kind === "file" && problem && explain(problem) === explain(one.problem)),
    ),
  );

/** Returns the name of an item at its source, such as its file name or host name. */
export function nameOf({ item }: PendingItem): string {
  if (item.kind === "file") return item.path.split("/").pop()!;
  return "url" in item && /^http/.test(item.url) ? (item.label ?? hostOf(item.url)) : "";
}

/** Whether the text is a file name, such as one from a camera, and so not useful as a title. */
const isFileName = (label: string) => /^[a-z]{0,4}[-_ ]?\d{3,}|\.(jpe?g|png|webp|gif)$/i.test(label);

/** Number of pictures to try, since pages also name some that don't exist. */
const maxTries = 3;

async function addFirstPicture({ id, board }: PendingItem, urls: readonly string[], page?: string, photo?: Photo) {
  for (const url of urls.slice(0, maxTries)) {
    const credits = photo && { [url]: isFileName(photo.title) ? { ...photo, title: "" } : photo };
    const [card] = (await boardAction("importImages", { boardId: board, urls: [url], page, credits })).added;
    if (!card) continue;
    updatePending(id, { card: card.id });
    return card;
  }
  return undefined;
}

async function addPicture(one: PendingItem, url: string, label?: string, page?: string): Promise<Card> {
  const inPage = /^data:image\/[\w+.-]+;base64,/.exec(url);
  if (inPage) return boardAction("addImage", { boardId: one.board, data: url.slice(inPage[0].length), title: label });
  const photo = one.item.kind === "photo" ? one.item.photo : undefined;
  const card = await addFirstPicture(one, [url], page ?? photo?.link ?? undefined, photo);
  if (!card) throw new BackendError(t("This picture can't be downloaded.", "Tenhle obrázek nejde stáhnout."));
  if (!label || isFileName(label)) return card;
  return boardAction("saveCard", { boardId: one.board, card: { id: card.id, title: label } });
}

/** Adds a page as a card with its title and its first picture that exists. */
async function addPage(one: PendingItem, url: string, label?: string): Promise<Card> {
  const page = await boardAction("fetchLink", { url });
  const isPicture = page.images.length === 1 && page.images[0] === page.url && !page.title;
  if (isPicture) return addPicture(one, page.url, label);
  const picture = await addFirstPicture(one, page.images, page.url);
  const card: Partial<Card> = {
    id: picture?.id,
    kind: page.video ? "video" : "link",
    title: page.title || label || hostOf(page.url),
    note: page.description,
    source: page.site,
    url: page.url,
  };
  return boardAction("saveCard", { boardId: one.board, card });
}

async function addFile(board: string, path: string): Promise<Card> {
  const data = phonePhoto.test(path) && (await toJpeg(path).catch(() => null));
  if (data === null) throw new BackendError("Use a JPEG, PNG, WebP or GIF picture"); // the system can't decode it
  return boardAction("addImage", data ? { boardId: board, data } : { boardId: board, path });
}

function add(one: PendingItem): Promise<Card> {
  const { board, item } = one;
  switch (item.kind) {
    case "file":
      return addFile(board, item.path);
    case "picture":
      return item.data.then((data) => boardAction("addImage", { boardId: board, data }));
    case "picture address":
      return addPicture(one, item.url, item.label, item.page);
    case "photo":
      return addPicture(one, item.photo.url);
    case "address":
      return addPage(one, item.url, item.label);
    case "text":
      return boardAction("saveCard", { boardId: board, card: { kind: "note", note: item.text } });
  }
}

async function positionCard({ board, before, position }: PendingItem, card: string) {
  if (position) return boardAction("layout", { boardId: board, items: [{ id: card, ...position }] });
  if (!before) return newestCard.set(card);
  const { cards } = await boardAction("board", { id: board });
  const ids = cards.map(({ id }) => id).filter((id) => id !== card);
  const at = ids.indexOf(before);
  return at < 0 ? undefined : boardAction("reorder", { boardId: board, ids: ids.toSpliced(at, 0, card) });
}

async function finishAdding(one: PendingItem, work: Promise<Card>) {
  try {
    const { id } = await work;
    updatePending(one.id, { card: id });
    // The card exists now, so a retry would add it twice.
    await positionCard(one, id).catch(report);
    await whenBoardsReloaded();
    removePending(one.id);
  } catch (problem) {
    updatePending(one.id, { problem });
  }
}

export function retryAdding(one: PendingItem) {
  updatePending(one.id, { problem: undefined });
  return finishAdding(one, add(one));
}

/** Returns the item if it is a web address. Its link can be kept even if the site blocks programs. */
export const linkOf = ({ item }: PendingItem) => (item.kind === "address" ? item : undefined);
export function addAsLink(one: PendingItem) {
  const { url, label } = linkOf(one)!;
  const card: Partial<Card> = { kind: "link", url, title: label ?? hostOf(url) };
  return finishAdding(one, boardAction("saveCard", { boardId: one.board, card }));
}

/** Offsets items that are dropped together, so that they don't hide each other. */
const offsetPosition = (position: CardPosition | undefined, index: number): CardPosition | undefined =>
  position && {
    ...position,
    x: Math.min(position.x + 2 * index, 100 - position.w),
    y: Math.min(position.y + 0.3 * index, 100),
  };

/** Adds items one after the other, so that they keep their order. A failed item doesn't stop the others. */
export async function addToBoard(
  board: string,
  items: readonly DroppedItem[],
  { before, position }: DropPosition = {},
) {
  const cards = items.map((item, index): PendingItem => {
    const id = `coming-${crypto.randomUUID()}`;
    return { id, board, item, before, position: offsetPosition(position, index) };
  });
  pendingItems.set((all) => [...all, ...cards]);
  if (!before && !position) newestCard.set(cards[0]?.id ?? "");
  await trackAddition(async () => {
    for (const card of cards) await finishAdding(card, add(card));
  });
}
