import { untilAdded } from "../../bridge/adding";
import { type Card, type Photo, type Place, act, hostOf, whenShown } from "../../bridge/boards";
import { Refusal } from "../../bridge/call";
import { createStore } from "../../bridge/store";
import { report } from "../../parts/Toast";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { phonePhoto, toJpeg } from "../chat/files";
import type { Thrown } from "./thrown";

/** Drop position: before a card, or at a place on a board with free placement. */
export interface Fallen {
  before?: string;
  place?: Place;
}

/** An item that is being added to a board. */
export interface Coming extends Fallen {
  id: string;
  board: string;
  thrown: Thrown;
  /** Id of the created card, which is hidden until it is complete and in its place. */
  card?: string;
  problem?: unknown;
}

export const coming = createStore<Coming[]>([]);

/** Id of the card that the user has added last. The board scrolls to it, since new cards are at the end by default. */
export const newest = createStore("");

const change = (id: string, changes: Partial<Coming>) =>
  coming.set((all) => all.map((one) => (one.id === id ? { ...one, ...changes } : one)));
const forget = (id: string) => coming.set((all) => all.filter((one) => one.id !== id));

/**
 * Dismisses a failed item. Also dismisses the board's files that failed for the same reason, since a dropped folder can
 * contain many.
 */
export const putAway = (one: Coming) =>
  coming.set((all) =>
    all.filter(
      ({ id, board, thrown, problem }) =>
        id !== one.id &&
        !(board === one.board && thrown.kind === "file" && problem && explain(problem) === explain(one.problem)),
    ),
  );

/** Returns the name of an item at its source, such as its file name or host name. */
export function nameOf({ thrown }: Coming): string {
  if (thrown.kind === "file") return thrown.path.split("/").pop()!;
  return "url" in thrown && /^http/.test(thrown.url) ? (thrown.words ?? hostOf(thrown.url)) : "";
}

/** Whether the text is a file name, such as one from a camera, and so not useful as a title. */
const isFileName = (words: string) => /^[a-z]{0,4}[-_ ]?\d{3,}|\.(jpe?g|png|webp|gif)$/i.test(words);

/** Number of pictures to try, since pages also name some that don't exist. */
const mostTries = 3;

async function addPictureOf({ id, board }: Coming, urls: readonly string[], page?: string, photo?: Photo) {
  for (const url of urls.slice(0, mostTries)) {
    const credits = photo && { [url]: isFileName(photo.title) ? { ...photo, title: "" } : photo };
    const [card] = (await act("importImages", { boardId: board, urls: [url], page, credits })).added;
    if (!card) continue;
    change(id, { card: card.id });
    return card;
  }
  return undefined;
}

async function addPictureFrom(one: Coming, url: string, words?: string, page?: string): Promise<Card> {
  const inPage = /^data:image\/[\w+.-]+;base64,/.exec(url);
  if (inPage) return act("addImage", { boardId: one.board, data: url.slice(inPage[0].length), title: words });
  const photo = one.thrown.kind === "photo" ? one.thrown.photo : undefined;
  const card = await addPictureOf(one, [url], page ?? photo?.link ?? undefined, photo);
  if (!card) throw new Refusal(t("This picture can't be downloaded.", "Tenhle obrázek nejde stáhnout."));
  if (!words || isFileName(words)) return card;
  return act("saveCard", { boardId: one.board, card: { id: card.id, title: words } });
}

/** Adds a page as a card with its title and its first picture that exists. */
async function addPage(one: Coming, url: string, words?: string): Promise<Card> {
  const page = await act("fetchLink", { url });
  const isPicture = page.images.length === 1 && page.images[0] === page.url && !page.title;
  if (isPicture) return addPictureFrom(one, page.url, words);
  const picture = await addPictureOf(one, page.images, page.url);
  const card: Partial<Card> = {
    id: picture?.id,
    kind: page.video ? "video" : "link",
    title: page.title || words || hostOf(page.url),
    note: page.description,
    source: page.site,
    url: page.url,
  };
  return act("saveCard", { boardId: one.board, card });
}

async function addFile(board: string, path: string): Promise<Card> {
  const data = phonePhoto.test(path) && (await toJpeg(path).catch(() => null));
  if (data === null) throw new Refusal("Use a JPEG, PNG, WebP or GIF picture"); // the system can't decode it
  return act("addImage", data ? { boardId: board, data } : { boardId: board, path });
}

function add(one: Coming): Promise<Card> {
  const { board, thrown } = one;
  switch (thrown.kind) {
    case "file":
      return addFile(board, thrown.path);
    case "picture":
      return thrown.data.then((data) => act("addImage", { boardId: board, data }));
    case "picture address":
      return addPictureFrom(one, thrown.url, thrown.words, thrown.page);
    case "photo":
      return addPictureFrom(one, thrown.photo.url);
    case "address":
      return addPage(one, thrown.url, thrown.words);
    case "text":
      return act("saveCard", { boardId: board, card: { kind: "note", note: thrown.text } });
  }
}

async function putInPlace({ board, before, place }: Coming, card: string) {
  if (place) return act("layout", { boardId: board, items: [{ id: card, ...place }] });
  if (!before) return newest.set(card);
  const { cards } = await act("board", { id: board });
  const ids = cards.map(({ id }) => id).filter((id) => id !== card);
  const at = ids.indexOf(before);
  return at < 0 ? undefined : act("reorder", { boardId: board, ids: ids.toSpliced(at, 0, card) });
}

async function carryOut(one: Coming, work: Promise<Card>) {
  try {
    const { id } = await work;
    change(one.id, { card: id });
    // The card exists now, so a retry would add it twice.
    await putInPlace(one, id).catch(report);
    await whenShown();
    forget(one.id);
  } catch (problem) {
    change(one.id, { problem });
  }
}

export function tryAgain(one: Coming) {
  change(one.id, { problem: undefined });
  return carryOut(one, add(one));
}

/** Returns the item if it is a web address. Its link can be kept even if the site blocks programs. */
export const addressOf = ({ thrown }: Coming) => (thrown.kind === "address" ? thrown : undefined);
export function keepAddress(one: Coming) {
  const { url, words } = addressOf(one)!;
  const card: Partial<Card> = { kind: "link", url, title: words ?? hostOf(url) };
  return carryOut(one, act("saveCard", { boardId: one.board, card }));
}

/** Offsets items that are dropped together, so that they don't hide each other. */
const besides = (place: Place | undefined, index: number): Place | undefined =>
  place && { ...place, x: Math.min(place.x + 2 * index, 100 - place.w), y: Math.min(place.y + 0.3 * index, 100) };

/** Adds items one after the other, so that they keep their order. A failed item doesn't stop the others. */
export async function throwOn(board: string, things: readonly Thrown[], { before, place }: Fallen = {}) {
  const cards = things.map((thrown, index): Coming => {
    const id = `coming-${crypto.randomUUID()}`;
    return { id, board, thrown, before, place: besides(place, index) };
  });
  coming.set((all) => [...all, ...cards]);
  if (!before && !place) newest.set(cards[0]?.id ?? "");
  await untilAdded(async () => {
    for (const card of cards) await carryOut(card, add(card));
  });
}
