import { useEffect } from "react";
import { call } from "./call";
import { listen } from "./events";
import { createStore, loaderOf, useStore } from "./store";
import { type Answer, useAnswer } from "./useAnswer";

export type Kind = "image" | "video" | "link" | "note" | "goal" | "quote" | "word" | "colors";

/** Where a card lies on a board with free placement. */
export interface Place {
  /** Of the board's width, from 0 to 100, as `w`, its own width. */
  x: number;
  /** Of ten times the board's width, so that no card moves when another is added. */
  y: number;
  w: number;
  /** In degrees. */
  rot: number;
  /** How wide the board was when the card came there, in pixels: in a narrower one texts take more of it. */
  boardWidth?: number;
}

export interface Card extends Partial<Place> {
  id: string;
  kind: Kind;
  title?: string;
  note?: string;
  url?: string;
  /** An agent wants the picture at `url` here; nothing is fetched from there before the person says so. */
  unloaded?: boolean;
  source?: string;
  /** A part of life or work, such as "Health". */
  area?: string;
  tags?: string[];
  /** Of a goal: a day such as 2027-05-10, the next step, and how far it is, from 0 to 100. */
  due?: string;
  next?: string;
  progress?: number;
  colors?: string[];
  /** The colours of its picture. */
  palette?: string[];
  credit?: { author: string; license: string; link: string };
  /** The file of its picture, and the size of that. */
  image?: string;
  width?: number;
  height?: number;
}

export interface Board {
  id: string;
  name: string;
  /** What it should feel like: agents follow these words. */
  style: string;
  view: "grid" | "collage";
  /** One of its cards may be the card of the day. */
  daily?: boolean;
  projectIds: string[];
  agentIds: string[];
  /** Its most frequent colours. */
  palette: string[];
  cards: Card[];
}

/** A board in the list of all. */
export interface Summary extends Pick<Board, "id" | "name" | "projectIds" | "agentIds" | "daily"> {
  count: number;
  /** The files of its first pictures. */
  covers: (string | null)[];
  colors: string[] | null;
  updatedAt: number;
}

/** What a web page says of itself. */
export interface Preview {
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
  list: { payload: {}; result: { boards: Summary[] } };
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
  layout: { payload: { boardId: string; items: ({ id: string } & Partial<Place>)[] }; result: true };
  addImage: { payload: { boardId: string; data?: string; path?: string; title?: string }; result: Card };
  pictureFiles: { payload: { paths: string[] }; result: string[] };
  importImages: {
    payload: { boardId: string; urls: string[]; page?: string; credits?: Record<string, Photo> };
    result: { added: Card[]; failed: number };
  };
  loadPicture: { payload: { boardId: string; id: string }; result: Card };
  fetchLink: { payload: { url: string }; result: Preview };
  previews: { payload: { urls: string[] }; result: Record<string, string> };
  searchPhotos: { payload: { query: string }; result: Photo[] };
}

export const act = <Name extends keyof Actions>(action: Name, payload: Actions[Name]["payload"]) =>
  call("vision_action", { action, payload }) as Promise<Actions[Name]["result"]>;

declare module "./events" {
  interface Events {
    /** Some board is another one now. */
    "quarn:vision-changed": object;
  }
}

let shown: Promise<unknown> = Promise.resolve();
/** Once the page shows what was changed last. */
export const whenShown = () => shown;

function useAnswerOfBoards<Value>(ask: () => Promise<Value>, on: readonly unknown[]): Answer<Value> {
  const answer = useAnswer(ask, on);
  useEffect(() => {
    const reload = () => {
      shown = Promise.all([shown, answer.reload()]);
    };
    const ends = [listen("quarn:vision-changed", reload), listen("bridge:reconnected", reload)];
    return () => ends.forEach((end) => end());
  }, [answer.reload]);
  return answer;
}

const all = createStore<{ value?: Summary[]; problem?: unknown }>({});
let watchers = 0;

const loadBoards = loaderOf(all, async () => ({
  value: (await act("list", {})).boards.sort((left, right) => right.updatedAt - left.updatedAt),
}));

let isFollowed = false;
function follow() {
  if (isFollowed) return;
  isFollowed = true;
  const reload = () => void (watchers > 0 && loadBoards());
  listen("quarn:vision-changed", reload);
  listen("bridge:reconnected", reload);
}

/** All boards, the last changed first. However many show them, they are asked for once. */
export function useBoards(): Pick<Answer<Summary[]>, "value" | "problem" | "reload"> {
  useEffect(() => {
    follow();
    if (watchers++ === 0) void loadBoards();
    return () => void watchers--;
  }, []);
  return { ...useStore(all), reload: loadBoards };
}

/** Cards that are as they were stay the same objects: then only the others are drawn anew. */
function keepSame(before: Board | undefined, board: Board): Board {
  const known = new Map(before?.cards.map((card) => [card.id, card]));
  const same = (card: Card) => {
    const old = known.get(card.id);
    return old && JSON.stringify(old) === JSON.stringify(card) ? old : card;
  };
  return { ...board, cards: board.cards.map(same) };
}

export function useBoard(id: string): Answer<Board> {
  const answer: Answer<Board> = useAnswerOfBoards(async () => keepSame(answer.value, await act("board", { id })), [id]);
  return answer;
}

/** Another one each day, also for a window that stays open: whoever shows it calls `useMinute()`. */
export const useCardOfTheDay = (wanted: boolean) =>
  useAnswerOfBoards(
    () => (wanted ? act("daily", {}) : Promise.resolve(null)),
    [wanted, Math.floor(Date.now() / 86_400_000)],
  ).value ?? undefined;

// Pictures lie beside each other, the smaller copies under names made from that of the picture.

const address = (file: string) => `/bridge/board/${file}`;
const stemOf = (file: string) => file.replace(/t?\.\w+$/, "");

/** As large as a card; `file` may be a whole path. */
export const smallPicture = (file: string) => address(`${stemOf(file.split("/").pop()!)}s.jpg`);

/** As large as the window. Those that move are shown as they are. */
export const largePicture = (file: string) => address(file.endsWith(".gif") ? file : `${stemOf(file)}t.jpg`);

/** "joinery.example" */
export function hostOf(url: string): string {
  try {
    return new URL(url).host.replace(/^www\./, "");
  } catch {
    return url;
  }
}
