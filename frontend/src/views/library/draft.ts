import type { LibraryCopy, Focus, Job, Options, JobRequest, Shape } from "./media";
import { shapes } from "./media";

/** Kinds of media that can be made from photos and videos. */
export type Kind = "video" | "photos" | "collage" | "cover";
export const kinds: readonly string[] = ["video", "photos", "collage", "cover"] satisfies Kind[];

export const maxSources = 12;
export const maxShapes = 3;
export const maxTitleLength = 160;
/** Maximum length of a video, in seconds. */
export const maxVideoSeconds = 180;

/** The user's choices in the editor. */
export interface Draft extends Focus {
  /** Ids of the pieces, in their order. */
  sources: string[];
  shapes: Shape[];
  /** The shape that is shown in large. */
  previewShape: Shape;
  title: string;
  /** By photo id, if several photos are processed one by one. */
  focuses?: Record<string, Focus>;
  /** The selected part of a single video, in seconds. Without `end`, it lasts until the end of the video. */
  start: number;
  end?: number;
  subtitles: boolean;
  withoutSilence: boolean;
  whole: boolean;
  transition: string;
  moving: boolean;
  photoSeconds: number;
  clipSeconds: number;
  layout: Layout;
  slices: number;
  logo: boolean;
  /** Marks in red what the app of a network covers or cuts off. */
  showsHiddenAreas: boolean;
  /** Time of the cover in the video, in seconds. Selected automatically if undefined. */
  moment?: number;
}

export const layouts = ["grid", "hero", "row", "column", "before-after"] as const;
export type Layout = (typeof layouts)[number];

export const noTransition = "";
const fade = "fade";
const transitionSeconds = 0.5;

export const firstDraft = (kind: Kind, sources: string[]): Draft => ({
  sources,
  shapes: [kind === "photos" || kind === "collage" ? "feed" : "portrait"],
  previewShape: kind === "photos" || kind === "collage" ? "feed" : "portrait",
  title: "",
  focusX: 0.5,
  focusY: 0.5,
  start: 0,
  subtitles: false,
  withoutSilence: false,
  whole: false,
  transition: fade,
  moving: true,
  photoSeconds: 3,
  clipSeconds: 10,
  layout: "grid",
  slices: 0,
  logo: false,
  showsHiddenAreas: false,
});

/** Formats a duration as "1:05". */
export const formatDuration = (seconds: number) => {
  const whole = Math.round(seconds);
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
};

const rounded = (seconds: number) => Math.round(seconds * 10) / 10;

/** Returns the selected part of a single video, limited to the maximum length. */
export function partOf({ start, end }: Draft, length: number): { start: number; end: number } {
  const last = Math.min(end ?? length, length, start + maxVideoSeconds);
  return { start: rounded(start), end: rounded(last) };
}

const pickFocus = ({ focusX, focusY }: Focus): Focus => ({
  focusX: Math.round(focusX * 1000) / 1000,
  focusY: Math.round(focusY * 1000) / 1000,
});

const sequenceOptions = (draft: Draft, pieces: LibraryCopy[]): Options => ({
  slideshow: true,
  clipSeconds: draft.clipSeconds,
  photoSeconds: draft.photoSeconds,
  ...(draft.transition && { transition: draft.transition }),
  ...(draft.moving && { zoom: "in" }),
  // Without transitions and movement, photos share the length of the video equally.
  ...(!draft.transition &&
    !draft.moving &&
    pieces.every(({ type }) => type === "image") && { duration: draft.photoSeconds * pieces.length }),
});

function clipOptions(draft: Draft, length: number): Options {
  const { start, end } = partOf(draft, length);
  return {
    start,
    duration: Math.max(1, rounded(end - start)),
    ...(draft.withoutSilence && { trimSilence: true }),
    ...(draft.subtitles && { autoCaptions: true }),
  };
}

const options: Record<Kind, (draft: Draft, pieces: LibraryCopy[], lengths: Record<string, number>) => Options> = {
  video: (draft, pieces, lengths) => ({
    ...(pieces.length > 1 || pieces[0]!.type === "image"
      ? sequenceOptions(draft, pieces)
      : clipOptions(draft, lengths[pieces[0]!.id] ?? 0)),
    ...(draft.whole && { fit: "blur" }),
  }),
  photos: ({ slices, logo, focuses }, { length }) => ({
    ...(focuses && { focuses: Object.fromEntries(Object.entries(focuses).map(([id, own]) => [id, pickFocus(own)])) }),
    ...(slices > 1 && length === 1 && { carousel: { slices } }),
    ...(logo && { logo: true }),
  }),
  collage: ({ layout }) => ({ collage: { layout } }),
  cover: ({ moment, whole }) => ({
    cover: moment === undefined ? {} : { time: rounded(moment) },
    ...(whole && { fit: "blur" }),
  }),
};

export function requestOf(
  kind: Kind,
  draft: Draft,
  pieces: LibraryCopy[],
  lengths: Record<string, number>,
): JobRequest {
  const caption = draft.title.trim();
  return {
    sources: pieces.map(({ id }) => id),
    formats: (Object.keys(shapes) as Shape[]).filter((shape) => draft.shapes.includes(shape)),
    options: {
      ...pickFocus(draft),
      ...(caption && { caption }),
      ...options[kind](draft, pieces, lengths),
    },
  };
}

/** Returns the number of files that a request produces. */
export const countResults = ({ sources = [], formats = [], options = {} }: Partial<JobRequest>) =>
  formats.length *
  (options.carousel?.slices ?? (options.collage || options.cover || options.slideshow ? 1 : sources.length || 1));

export function kindOf({ options = {} }: Job, pieces: readonly LibraryCopy[]): Kind {
  if (options.cover) return "cover";
  if (options.collage) return "collage";
  return options.slideshow || options.transition || pieces.some(({ type }) => type === "video") ? "video" : "photos";
}

/** Returns the choices with which the user or an agent started a job. */
export function draftOf(kind: Kind, { sources = [], formats = [], options = {} }: Job): Draft {
  const usual = firstDraft(kind, sources);
  const shape = formats.length > 0 ? formats : usual.shapes;
  const { transition } = options;
  return {
    ...usual,
    shapes: shape,
    previewShape: shape[0]!,
    title: options.caption ?? "",
    focusX: options.focusX ?? 0.5,
    focusY: options.focusY ?? 0.5,
    focuses: options.focuses,
    start: options.start ?? 0,
    end: kind === "video" && options.duration ? (options.start ?? 0) + options.duration : undefined,
    subtitles: Boolean(options.autoCaptions),
    withoutSilence: Boolean(options.trimSilence),
    whole: options.fit === "blur",
    transition: (typeof transition === "object" ? (transition?.type ?? fade) : transition) ?? noTransition,
    moving: Boolean(options.zoom) && (options.zoom as string) !== "none",
    photoSeconds: options.photoSeconds ?? 3,
    clipSeconds: options.clipSeconds ?? 6,
    layout: layouts.find((layout) => layout === options.collage?.layout) ?? "grid",
    slices: options.carousel?.slices ?? 0,
    logo: Boolean(options.logo),
    moment: options.cover?.time,
  };
}

/** Returns how long a piece is shown, in seconds. */
export const secondsOf = ({ photoSeconds, clipSeconds }: Draft, copy: LibraryCopy, lengths: Record<string, number>) =>
  copy.type === "image" ? photoSeconds : Math.min(lengths[copy.id] ?? clipSeconds, clipSeconds);

/** Returns the length of a video of several pieces, in seconds. */
export function lengthOf(draft: Draft, pieces: LibraryCopy[], lengths: Record<string, number>): number {
  const all = pieces.reduce((sum, copy) => sum + secondsOf(draft, copy, lengths), 0);
  const shared = draft.transition ? (pieces.length - 1) * transitionSeconds : 0;
  return Math.min(maxVideoSeconds, Math.max(1, all - shared));
}

/** Whether the pieces are long enough for the transitions between them. */
export const areLongEnough = (draft: Draft, pieces: LibraryCopy[], lengths: Record<string, number>) =>
  pieces.length < 2 ||
  !draft.transition ||
  pieces.every((copy) => secondsOf(draft, copy, lengths) >= 2 * transitionSeconds + 0.1);

/** East Asian characters, which are twice as wide. */
const wide = /[\u1100-\u11ff\u2e80-\ua4cf\uac00-\ud7af\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60]/;
const widthOf = (text: string) => [...text].reduce((width, letter) => width + (wide.test(letter) ? 2 : 1), 0);

const otherScripts = /[\u0530-\u1dff\u2e80-\ufaff\ufb07-\uffff]/;

/** Whether the title is drawn like captions, which have centered lines. */
export const isOtherScript = (title: string) => otherScripts.test(title);

const minRest = 3;
const isLetter = (letter: string) => /[\p{Alphabetic}\p{N}]/u.test(letter);

/** Removes as much of a word as fits into a line, and returns it. Adds a hyphen if it ends between two letters. */
function breakWord(word: string[], maxWidth: number): string {
  let end = 0;
  for (let taken = 0; word.length - end > minRest; end++) {
    taken += widthOf(word[end]!);
    if (taken >= maxWidth && end > 0) break;
  }
  const part = word.splice(0, end);
  const last = part.at(-1)!;
  return part.join("") + (!isOtherScript(last) && isLetter(last) && isLetter(word[0]!) ? "-" : "");
}

function wrapWords(words: string[], maxWidth: number): string[] {
  const lines: string[] = [];
  for (const word of words) {
    const last = lines.at(-1);
    if (last !== undefined && widthOf(last) + 1 + widthOf(word) <= maxWidth) {
      lines.splice(-1, 1, `${last} ${word}`);
      continue;
    }
    const rest = [...word];
    while (widthOf(rest.join("")) > maxWidth) lines.push(breakWord(rest, maxWidth));
    lines.push(rest.join(""));
  }
  return lines;
}

/** Returns the lines of a title as they are drawn into the picture, and their font size in its pixels. */
export function titleLines(title: string, shape: Shape): { lines: string[]; size: number } {
  const { width, height } = shapes[shape];
  const size = Math.max(24, Math.floor(Math.min(width, height) / 25));
  const words = title.trim().split(/\s+/);
  let maxWidth = Math.max(6, Math.floor((0.8 * width) / (0.65 * size)));
  let lines = wrapWords(words, maxWidth);
  // Makes the lines as narrow as their number allows, so that their lengths are similar.
  const longestWord = Math.max(...words.map(widthOf));
  while (--maxWidth >= longestWord) {
    const narrower = wrapWords(words, maxWidth);
    if (narrower.length > lines.length) break;
    lines = narrower;
  }
  return { lines, size };
}

/** Whether the title contains emoji, arrows or symbols that its font lacks. */
export const hasEmoji = (title: string) =>
  /[\u2190-\u21ff\u2300-\u25c9\u25cb-\u2bff\ufe0f\u{10000}-\u{10ffff}]/u.test(title);
