import { toBase64 } from "../../bridge/base64";
import type { Photo } from "../../bridge/boards";
import { pastedPictures } from "../../bridge/pastedPictures";

/** An item that the user drops on a board or pastes into it. */
export type DroppedItem =
  | { kind: "file"; path: string }
  | { kind: "picture"; data: Promise<string> }
  /** `page` is the URL of the page that shows the picture. */
  | { kind: "picture address"; url: string; label?: string; page?: string }
  | { kind: "address"; url: string; label?: string }
  | { kind: "photo"; photo: Photo }
  | { kind: "text"; text: string };

const maxNoteLength = 2000;

/** Splits a text into notes of at most the maximum length. */
const splitIntoNotes = (text: string): DroppedItem[] =>
  (text.match(new RegExp(`[^]{1,${maxNoteLength}}(?=\\s|$)|[^]{${maxNoteLength}}`, "g")) ?? []).map((part) => ({
    kind: "text",
    text: part.trim(),
  }));

const isUrl = (text: string) => /^https?:\/\/\S+$/i.test(text);
const trimmed = (text?: string | null) => text?.replace(/\s+/g, " ").trim() || undefined;

/** Reads dropped or pasted data. Browsers provide pictures as HTML without a list of URLs, and links with both. */
export function readDataTransfer(data: DataTransfer): DroppedItem[] {
  const files = [...data.files].filter(({ type }) => type.startsWith("image/"));
  if (files.length > 0) return files.map((file) => ({ kind: "picture", data: toBase64(file) }));
  const html = new DOMParser().parseFromString(data.getData("text/html"), "text/html");
  const pictures = [...html.querySelectorAll("img")].map((image) => ({
    url: image.getAttribute("src") ?? "",
    label: trimmed(image.alt),
  }));
  const shown = pictures.filter(({ url }) => isUrl(url) || url.startsWith("data:image/"));
  if (shown.length > 0 && !trimmed(html.body.textContent))
    return shown.map((picture) => ({ kind: "picture address", ...picture }));
  const text = data.getData("text/plain").trim();
  const listed = data.getData("text/uri-list").split(/\r?\n/).filter(isUrl);
  const addresses = listed.length > 0 ? listed : isUrl(text) ? [text] : [];
  const label = trimmed(html.body.textContent);
  if (addresses.length > 0)
    return addresses.map((url) => ({ kind: "address", url, label: label === url ? undefined : label }));
  return splitIntoNotes(text);
}

export async function readPastedItems(data: DataTransfer): Promise<DroppedItem[]> {
  const items = readDataTransfer(data);
  if (items.length > 0) return items;
  const pictures = (await pastedPictures(data)) ?? [];
  return pictures.map((picture) => ({ kind: "picture", data: toBase64(picture) }));
}
