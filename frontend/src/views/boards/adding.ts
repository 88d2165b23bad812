import { toBase64 } from "../../bridge/base64";
import { type Card, type Photo, type Place, act, hostOf } from "../../bridge/boards";
import { pastedPictures } from "../../bridge/pastedPictures";
import { createStore } from "../../bridge/store";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { phonePhoto, toJpeg } from "../chat/files";

/** What a person throws on a board. */
export type Thrown =
  | { kind: "file"; path: string }
  | { kind: "picture"; data: Promise<string> }
  | { kind: "picture address"; url: string; words?: string }
  | { kind: "address"; url: string; words?: string }
  | { kind: "photo"; photo: Photo }
  | { kind: "text"; text: string };

/** Where it fell: among the cards, or on a board with free placement. */
export interface Fallen {
  before?: string;
  place?: Place;
}

/** A card that is on its way to its board. */
export interface Coming extends Fallen {
  id: string;
  board: string;
  thrown: Thrown;
  problem?: unknown;
}

export const coming = createStore<Coming[]>([]);

/** The card that the person has added last. Unless they chose its place, it stands at the end, where few would look. */
export const newest = createStore("");

const change = (id: string, changes?: Partial<Coming>) =>
  coming.set((all) =>
    all.flatMap((one) => (one.id !== id ? [one] : changes === undefined ? [] : [{ ...one, ...changes }])),
  );
const forget = (id: string) => change(id);

/** Whoever drops a whole folder doesn't want to put away each file that is no picture. */
export const putAway = (one: Coming) =>
  coming.set((all) =>
    all.filter(
      ({ id, board, thrown, problem }) =>
        id !== one.id &&
        !(board === one.board && thrown.kind === "file" && problem && explain(problem) === explain(one.problem)),
    ),
  );

/** What it is called where it comes from. */
export function nameOf({ thrown }: Coming): string {
  if (thrown.kind === "file") return thrown.path.split("/").pop()!;
  return "url" in thrown && /^http/.test(thrown.url) ? (thrown.words ?? hostOf(thrown.url)) : "";
}

/** Pages name more pictures than they have. */
const mostTries = 3;

/** What a camera calls a picture says nothing about it. */
const isFileName = (words: string) => /^[a-z]{0,4}[-_ ]?\d{3,}|\.(jpe?g|png|webp|gif)$/i.test(words);

async function addPictureOf(board: string, urls: readonly string[], page?: string, photo?: Photo) {
  for (const url of urls.slice(0, mostTries)) {
    const credits = photo && { [url]: isFileName(photo.title) ? { ...photo, title: "" } : photo };
    const { added } = await act("importImages", { boardId: board, urls: [url], page, credits });
    if (added[0]) return added[0];
  }
  return undefined;
}

async function addPictureFrom(board: string, url: string, words?: string, photo?: Photo): Promise<Card> {
  const inPage = /^data:image\/[\w+.-]+;base64,/.exec(url);
  if (inPage) return act("addImage", { boardId: board, data: url.slice(inPage[0].length), title: words });
  const card = await addPictureOf(board, [url], photo?.link ?? undefined, photo);
  if (!card) throw new Error(t("This picture can't be downloaded.", "Tenhle obrázek nejde stáhnout."));
  return words && !isFileName(words) ? act("saveCard", { boardId: board, card: { id: card.id, title: words } }) : card;
}

/** A page becomes a card with its title and its first picture that there really is. */
async function addPage(board: string, url: string, words?: string): Promise<Card> {
  const page = await act("fetchLink", { url });
  const isPicture = page.images.length === 1 && page.images[0] === page.url && !page.title;
  if (isPicture) return addPictureFrom(board, page.url, words);
  const picture = await addPictureOf(board, page.images, page.url);
  const card: Partial<Card> = {
    id: picture?.id,
    kind: page.video ? "video" : "link",
    title: page.title || words || hostOf(page.url),
    note: page.description,
    source: page.site,
    url: page.url,
  };
  return act("saveCard", { boardId: board, card });
}

async function addFile(board: string, path: string): Promise<Card> {
  const data = phonePhoto.test(path) && (await toJpeg(path));
  return act("addImage", data ? { boardId: board, data } : { boardId: board, path });
}

function addThrown(board: string, thrown: Thrown): Promise<Card> {
  switch (thrown.kind) {
    case "file":
      return addFile(board, thrown.path);
    case "picture":
      return thrown.data.then((data) => act("addImage", { boardId: board, data }));
    case "picture address":
      return addPictureFrom(board, thrown.url, thrown.words);
    case "photo":
      return addPictureFrom(board, thrown.photo.url, undefined, thrown.photo);
    case "address":
      return addPage(board, thrown.url, thrown.words);
    case "text":
      return act("saveCard", { boardId: board, card: { kind: "note", note: thrown.text } });
  }
}

async function settle({ board, before, place }: Coming, card: Card) {
  if (!before && !place) newest.set(card.id);
  if (place) await act("layout", { boardId: board, items: [{ id: card.id, ...place }] });
  if (!before) return;
  const { cards } = await act("board", { id: board });
  const ids = cards.map(({ id }) => id).filter((id) => id !== card.id);
  const at = ids.indexOf(before);
  if (at >= 0) await act("reorder", { boardId: board, ids: ids.toSpliced(at, 0, card.id) });
}

async function carryOut(one: Coming) {
  change(one.id, { problem: undefined });
  try {
    await settle(one, await addThrown(one.board, one.thrown));
    forget(one.id);
  } catch (problem) {
    change(one.id, { problem });
  }
}

export const tryAgain = (one: Coming) => carryOut(one);

/** Some pages open for people only: their address is worth keeping all the same. */
export const addressOf = ({ thrown }: Coming) => (thrown.kind === "address" ? thrown : undefined);
export async function keepAddress(one: Coming) {
  const { url, words } = addressOf(one)!;
  const card = await act("saveCard", { boardId: one.board, card: { kind: "link", url, title: words ?? hostOf(url) } });
  forget(one.id);
  await settle(one, card);
}

/** One after the other, so that they stand in the order in which they came; a bad one keeps out no other. */
export async function throwOn(board: string, all: readonly Thrown[], fallen: Fallen = {}) {
  const cards = all.map((thrown): Coming => ({ id: `coming-${crypto.randomUUID()}`, board, thrown, ...fallen }));
  coming.set((before) => [...before, ...cards]);
  if (!fallen.before && !fallen.place) newest.set(cards[0]?.id ?? "");
  for (const card of cards) await carryOut(card);
}

// What browsers and other programs bring

const isAddress = (text: string) => /^https?:\/\/\S+$/i.test(text);
const trimmed = (text?: string | null) => text?.replace(/\s+/g, " ").trim() || undefined;

/** Pictures come as HTML without a list of addresses, links with both. */
export function readThrown(data: DataTransfer): Thrown[] {
  const files = [...data.files].filter(({ type }) => type.startsWith("image/"));
  if (files.length > 0) return files.map((file) => ({ kind: "picture", data: toBase64(file) }));
  const html = new DOMParser().parseFromString(data.getData("text/html"), "text/html");
  const pictures = [...html.querySelectorAll("img")].map((image) => ({
    url: image.getAttribute("src") ?? "",
    words: trimmed(image.alt),
  }));
  const shown = pictures.filter(({ url }) => isAddress(url) || url.startsWith("data:image/"));
  if (shown.length > 0 && !trimmed(html.body.textContent))
    return shown.map((picture) => ({ kind: "picture address", ...picture }));
  const text = data.getData("text/plain").trim();
  const listed = data.getData("text/uri-list").split(/\r?\n/).filter(isAddress);
  const addresses = listed.length > 0 ? listed : isAddress(text) ? [text] : [];
  const words = trimmed(html.body.textContent);
  if (addresses.length > 0)
    return addresses.map((url) => ({ kind: "address", url, words: words === url ? undefined : words }));
  return text ? [{ kind: "text", text }] : [];
}

export async function readPasted(data: DataTransfer): Promise<Thrown[]> {
  const thrown = readThrown(data);
  if (thrown.length > 0) return thrown;
  const pictures = (await pastedPictures(data)) ?? [];
  return pictures.map((picture) => ({ kind: "picture", data: toBase64(picture) }));
}
