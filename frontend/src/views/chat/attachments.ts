import { type ClipboardEvent, useMemo, useState } from "react";
import { toBase64 } from "../../bridge/base64";
import { call } from "../../bridge/call";
import { attachFiles, parseAttachments, useDraft, writeAttachments } from "../../bridge/drafts";
import { pastedPictures } from "../../bridge/pastedPictures";
import { useAsync } from "../../bridge/useAsync";
import { fileName } from "../../components/FileChip";
import { report } from "../../components/Toast";
import { t } from "../../texts";
import { explain } from "../../texts/problems";

interface Attachment {
  name: string;
  kind: "file" | "folder";
  bytes?: number;
  /** For folders and archives: number of entries that are left out. */
  skipped?: number;
  error?: string;
}

declare module "../../bridge/commands" {
  interface Results {
    inspect_attachments: Attachment[];
    save_pasted_image: string;
    save_pasted_text: string;
    image_preview: string | null;
    svg_preview: string | null;
    image_to_convert: string | null;
    generated_image: string;
  }
}

export interface Attachments {
  draftKey: string;
  paths: string[];
  add: (paths: readonly string[]) => void;
  remove: (path: string) => void;
  /** Attaches pasted pictures, and text that is too long for a message. */
  paste: (event: ClipboardEvent) => void;
  /** Details of each file from the back end. Empty until they are loaded. */
  facts: Map<string, Attachment>;
  /** Why the files can't be sent. `recheck` checks them again. */
  problem?: string;
  recheck: () => Promise<void>;
  /** Photos that this system can't convert. Agents get them as files, but can't see them. */
  unconvertedPhotos: string[];
}

/** Returns the picture as a data URL, null if it can't be shown. */
export async function loadPreview(path: string, small?: true): Promise<string | null> {
  const drawing = /\.svg$/i.test(path) && (await call("svg_preview", { path }));
  if (drawing) return `data:image/svg+xml;base64,${drawing}`;
  const photo = await call("image_preview", { path, small });
  return photo && `data:image/jpeg;base64,${photo}`;
}

/** Photo formats of phones, which agents can't see. */
export const phonePhoto = /\.(heic|heif|avif)$/i;
const maxSide = 2000;

/** Returns the photo as a JPEG in Base64. Fails if this system can't decode it. */
export async function toJpeg(path: string): Promise<string | null> {
  const jpeg = await call("image_preview", { path });
  if (jpeg) return jpeg;
  const data = await call("image_to_convert", { path });
  const photo = new Image();
  photo.src = `data:image/${path.split(".").pop()!.toLowerCase()};base64,${data}`;
  await photo.decode();
  const scale = Math.min(1, maxSide / Math.max(photo.naturalWidth, photo.naturalHeight));
  const canvas = document.createElement("canvas");
  canvas.width = Math.round(photo.naturalWidth * scale);
  canvas.height = Math.round(photo.naturalHeight * scale);
  canvas.getContext("2d")!.drawImage(photo, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL("image/jpeg", 0.85).replace(/^[^,]*,/, "");
}

const maxMessageLength = 16_000;
const maxFiles = 20;
const maxFileSize = 200 * 1024 * 1024;

/** Returns the files that are small enough for a message. */
export async function omitLargeFiles(paths: string[]): Promise<string[]> {
  const facts = await call("inspect_attachments", { paths });
  return paths.filter((_, index) => (facts[index]?.bytes ?? 0) <= maxFileSize);
}

function attachmentProblem(paths: string[], facts: Attachments["facts"]): string | undefined {
  for (const path of paths) {
    const { error, kind, bytes = 0 } = facts.get(path) ?? {};
    if (error) return t("{0}: {1}", "{0}: {1}", fileName(path), explain(error));
    if (kind === "file" && bytes > maxFileSize) return explain(`${fileName(path)} is larger than 200 MB`);
  }
  return paths.length > maxFiles ? explain("Attach at most 20 files") : undefined;
}

/** The files attached to the next message. Like its text, they are kept after a restart. */
export function useAttachments(draftKey: string): Attachments {
  const [stored] = useDraft(`${draftKey}/files`);
  const paths = useMemo(() => parseAttachments(stored), [stored]);
  const inspected = useAsync(
    async () => (paths.length > 0 ? { paths, facts: await call("inspect_attachments", { paths }) } : undefined),
    [stored],
  );
  const facts = useMemo(
    () => new Map(inspected.value?.paths.map((path, index) => [path, inspected.value!.facts[index]!])),
    [inspected.value],
  );
  // Changes the current list, since others may have been added while a file dialog or a paste was in progress.
  const change = (next: (paths: string[]) => string[]) => writeAttachments(draftKey, next);
  // A photo is attached as it is until its JPEG replaces it.
  const [converting, setConverting] = useState<string[]>([]);
  const convert = async (path: string) => {
    setConverting((all) => [...all, path]);
    const data = await toJpeg(path).catch(() => null);
    const jpeg =
      data && (await call("save_pasted_image", { mediaType: "image/jpeg", data, madeOf: path }).catch(() => null));
    if (jpeg) change((paths) => paths.map((one) => (one === path ? jpeg : one)));
    setConverting((all) => all.filter((one) => one !== path));
  };
  const add = (more: readonly string[]) => {
    attachFiles(draftKey, more);
    more.filter((path) => phonePhoto.test(path)).forEach((path) => void convert(path));
  };
  return {
    draftKey,
    paths,
    facts,
    problem: attachmentProblem(paths, facts),
    recheck: inspected.reload,
    unconvertedPhotos: paths.filter((path) => phonePhoto.test(path) && !converting.includes(path)),
    add,
    remove: (path) => change((paths) => paths.filter((one) => one !== path)),
    paste: (event) => {
      const cells = pastedCells(event.clipboardData);
      const text = event.clipboardData.getData("text/plain") || cells;
      const { value, selectionStart, selectionEnd } = event.target as HTMLTextAreaElement;
      const isLong = value.length - (selectionEnd - selectionStart) + text.length > maxMessageLength;
      const pictures = cells ? undefined : pastedPictures(event.clipboardData);
      if (!pictures && !isLong) return;
      event.preventDefault();
      const stored = pictures
        ? pictures.then(storePictures)
        : call("save_pasted_text", { text, name: t("Pasted text", "Vložený text") }).then((path) => [path]);
      stored.then(add, report);
    },
  };
}

/**
 * Returns the text of a pasted table. Spreadsheets copy cells as a picture, too, and then WebKitGTK gives the page no
 * plain text, although it inserts it.
 */
export function pastedCells(data: DataTransfer): string {
  const { body } = new DOMParser().parseFromString(data.getData("text/html"), "text/html");
  body.querySelectorAll("br").forEach((lineBreak) => lineBreak.replaceWith(" "));
  const rows = [...body.querySelectorAll("tr")];
  return rows
    .map((row) => Array.from(row.cells, (cell) => cell.textContent.trim()).join("\t"))
    .join("\n")
    .trim();
}

const storePictures = (pictures: Blob[]) =>
  Promise.all(
    pictures.map(async (picture) =>
      call("save_pasted_image", { mediaType: picture.type, data: await toBase64(picture) }),
    ),
  );

export const isPictureFile = (path: string) => /\.(png|jpe?g|gif|webp|svg|bmp|avif|hei[cf])$/i.test(path);
