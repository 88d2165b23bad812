import { toBase64 } from "../../bridge/base64";
import type { Photo } from "../../bridge/boards";
import { pastedPictures } from "../../bridge/pastedPictures";

/** An item that the user drops on a board or pastes into it. */
export type Thrown =
  | { kind: "file"; path: string }
  | { kind: "picture"; data: Promise<string> }
  /** `page` is the URL of the page that shows the picture. */
  | { kind: "picture address"; url: string; words?: string; page?: string }
  | { kind: "address"; url: string; words?: string }
  | { kind: "photo"; photo: Photo }
  | { kind: "text"; text: string };

const longestNote = 2000;

/** Splits a text into notes of at most the maximum length. */
const inNotes = (text: string): Thrown[] =>
  (text.match(new RegExp(`[^]{1,${longestNote}}(?=\\s|$)|[^]{${longestNote}}`, "g")) ?? []).map((part) => ({
    kind: "text",
    text: part.trim(),
  }));

const isAddress = (text: string) => /^https?:\/\/\S+$/i.test(text);
const trimmed = (text?: string | null) => text?.replace(/\s+/g, " ").trim() || undefined;

/** Reads dropped or pasted data. Browsers provide pictures as HTML without a list of URLs, and links with both. */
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
  return inNotes(text);
}

export async function readPasted(data: DataTransfer): Promise<Thrown[]> {
  const thrown = readThrown(data);
  if (thrown.length > 0) return thrown;
  const pictures = (await pastedPictures(data)) ?? [];
  return pictures.map((picture) => ({ kind: "picture", data: toBase64(picture) }));
}
