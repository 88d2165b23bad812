import { useEffect } from "react";
import { call } from "./call";
import { listen } from "./events";
import { createStore, createLoader, useStore } from "./store";
import { type AsyncValue, useAsync } from "./useAsync";

export type CardKind = "image" | "video" | "link" | "note" | "goal" | "quote" | "word" | "colors";

/** Position of a card on a board with free placement. */
export interface CardPosition {
  /** Left edge in percent of the board's width, as is `w`, the card's width. */
  x: number;
  /**
   * Top edge in percent of the board's height. That is fixed at ten times its width, so that new cards move no others.
   */
  y: number;
  w: number;
  /** Rotation in degrees. */
  rot: number;
  /** Board width in pixels when the card was placed. Texts take up a larger part of a narrower board. */
  boardWidth?: number;
}

export interface Card extends Partial<CardPosition> {
  id: string;
  kind: CardKind;
  title?: string;
  note?: string;
  url?: string;
  /** An agent suggests the picture at `url`. It is downloaded only once the user agrees. */
  unloaded?: boolean;
  source?: string;
  /** An area of life or work, such as "Health". */
  area?: string;
  tags?: string[];
  /** For goals: due date such as 2027-05-10, next step, and progress from 0 to 100. */
  due?: string;
  next?: string;
  progress?: number;
  colors?: string[];
  /** Colors of the card's picture. */
  palette?: string[];
  credit?: { author: string; license: string; link: string };
  /** File name of the card's picture, and the picture's size. */
  image?: string;
  width?: number;
  height?: number;
}

export interface Board {
  id: string;
  name: string;
  /** How the board should feel. Agents follow this description. */
  style: string;
  view: "grid" | "collage";
  /** Whether one of the board's cards can be the card of the day. */
  daily?: boolean;
  projectIds: string[];
  agentIds: string[];
  /** Most frequent colors of the board. */
  palette: string[];
  cards: Card[];
}

/** A board in the list of all boards. */
export interface BoardSummary extends Pick<Board, "id" | "name" | "projectIds" | "agentIds" | "daily"> {
  count: number;
  /** File names of the board's first pictures. */
  covers: (string | null)[];
  colors: string[] | null;
  updatedAt: number;
}

/** Metadata of a web page. */
export interface LinkPreview {
  url: string;
  title: string;
  site: string;
  description: string;
  images: string[];
  video: boolean;
}

export interface Photo {
  id: string;
  title: string;
  thumbnail: string;
  url: string;
  author: string;
  license: string;
  link: string | null;
}

export interface CardOfTheDay {
  board: { id: string; name: string };
  card: Card;
}

interface Actions {
  list: { payload: {}; result: { boards: BoardSummary[] } };
  board: { payload: { id: string }; result: Board };
  daily: { payload: {}; result: CardOfTheDay | null };
  saveBoard: {
    payload: Partial<Omit<Board, "cards">> & { template?: string; cards?: Partial<Card>[] };
    result: Board;
  };
  deleteBoard: { payload: { id: string; confirmed: true }; result: true };
  saveCard: { payload: { boardId: string; card: Partial<Card> }; result: Card };
  deleteCard: { payload: { boardId: string; id: string }; result: true };
  moveCard: { payload: { boardId: string; to: string; id: string }; result: true };
  reorder: { payload: { boardId: string; ids: string[] }; result: true };
  layout: { payload: { boardId: string; items: ({ id: string } & Partial<CardPosition>)[] }; result: true };
  addImage: { payload: { boardId: string; data?: string; path?: string; title?: string }; result: Card };
  pictureFiles: { payload: { paths: string[] }; result: string[] };
  importImages: {
    payload: { boardId: string; urls: string[]; page?: string; credits?: Record<string, Photo> };
    result: { added: Card[]; failed: number };
  };
  loadPicture: { payload: { boardId: string; id: string }; result: Card };
  fetchLink: { payload: { url: string }; result: LinkPreview };
  previews: { payload: { urls: string[] }; result: Record<string, string> };
  searchPhotos: { payload: { query: string }; result: Photo[] };
}

export const boardAction = <Name extends keyof Actions>(action: Name, payload: Actions[Name]["payload"]) =>
  call("vision_action", { action, payload }) as Promise<Actions[Name]["result"]>;

declare module "./events" {
  interface Events {
    /** A board has changed. */
    "quarn:vision-changed": object;
  }
}

let shown: Promise<unknown> = Promise.resolve();
/** Returns a promise that resolves once the page shows the latest change. */
export const whenBoardsReloaded = () => shown;

function useBoardData<Value>(load: () => Promise<Value>, dependencies: readonly unknown[]): AsyncValue<Value> {
  const answer = useAsync(load, dependencies);
  useEffect(() => {
    const reload = () => {
      shown = Promise.all([shown, answer.reload()]);
    };
    const cleanups = [listen("quarn:vision-changed", reload), listen("bridge:reconnected", reload)];
    return () => cleanups.forEach((cleanUp) => cleanUp());
  }, [answer.reload]);
  return answer;
}

const all = createStore<{ value?: BoardSummary[]; problem?: unknown }>({});
let watchers = 0;

const loadBoards = createLoader(all, async () => ({
  value: (await boardAction("list", {})).boards.sort((left, right) => right.updatedAt - left.updatedAt),
}));

let isWatching = false;
function watchBoards() {
  if (isWatching) return;
  isWatching = true;
  const reload = () => void (watchers > 0 && loadBoards());
  listen("quarn:vision-changed", reload);
  listen("bridge:reconnected", reload);
}

/** Returns all boards, the last changed first. All components that use them share one request. */
export function useBoards(): Pick<AsyncValue<BoardSummary[]>, "value" | "problem" | "reload"> {
  useEffect(() => {
    watchBoards();
    if (watchers++ === 0) void loadBoards();
    return () => void watchers--;
  }, []);
  return { ...useStore(all), reload: loadBoards };
}

/** Reuses the objects of unchanged cards, so that only the others render again. */
function reuseUnchangedCards(before: Board | undefined, board: Board): Board {
  const known = new Map(before?.cards.map((card) => [card.id, card]));
  const same = (card: Card) => {
    const old = known.get(card.id);
    return old && JSON.stringify(old) === JSON.stringify(card) ? old : card;
  };
  return { ...board, cards: board.cards.map(same) };
}

export function useBoard(id: string): AsyncValue<Board> {
  const answer: AsyncValue<Board> = useBoardData(
    async () => reuseUnchangedCards(answer.value, await boardAction("board", { id })),
    [id],
  );
  return answer;
}

/**
 * Returns the card of the day. Callers also need `useMinuteTick()`, so that a window left open shows the next day's card.
 */
export const useCardOfTheDay = (enabled: boolean) =>
  useBoardData(
    () => (enabled ? boardAction("daily", {}) : Promise.resolve(null)),
    [enabled, Math.floor(Date.now() / 86_400_000)],
  ).value ?? undefined;

// Pictures and their smaller copies are in one folder. The names of the copies derive from that of the picture.

const pictureUrl = (file: string) => `/bridge/board/${file}`;
const stemOf = (file: string) => file.replace(/t?\.\w+$/, "");

/** Returns the URL of the copy in card size. `file` can be a full path. */
export const smallPictureUrl = (file: string) => pictureUrl(`${stemOf(file.split("/").pop()!)}s.jpg`);

/** Returns the URL of the copy in window size, or of the original if it can be animated. */
export const largePictureUrl = (file: string) => pictureUrl(file.endsWith(".gif") ? file : `${stemOf(file)}t.jpg`);

/** Returns the host without "www.", such as "joinery.example", or the whole text if it is no valid URL. */
export function hostOf(url: string): string {
  try {
    return new URL(url).host.replace(/^www\./, "");
  } catch {
    return url;
  }
}
