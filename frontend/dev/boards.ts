/** Boards of the stand-in back end. Their pictures are generated like those of the library. */
import type { Workspace } from "./standInBackEnd";

const now = () => Math.floor(Date.now() / 1000);
const newId = () => crypto.randomUUID().replaceAll("-", "").slice(0, 12);

const card = (kind: string, more: object) => ({ id: newId(), kind, createdAt: now(), ...more });
const picture = (seed: number, title = "", more = {}) => {
  const [width, height] = seed % 3 ? [480, 360] : [360, 480];
  return card("image", { image: `picture${seed}.jpg`, width, height, title, palette: ["#d08a3c", "#8b6548"], ...more });
};

const cards = () => [
  picture(1),
  picture(2, "Forget-me-nots along the path", {
    credit: { author: "Hana Dvořáková", license: "BY 4.0", link: "https://photos.example/1" },
  }),
  card("word", { title: "Unhurried" }),
  picture(3),
  card("goal", {
    title: "Open the garden to guests",
    due: `${new Date().getFullYear()}-05-15`,
    next: "Call the stonemason about the steps",
    progress: 45,
  }),
  card("link", {
    title: "Oak bench with a high back, 160 cm, made to order in eight weeks",
    url: "https://joinery.example/benches/oak",
    image: "picture4.jpg",
    width: 480,
    height: 300,
  }),
  card("quote", { title: "A garden is never finished. That is the best thing about it.", source: "Grandmother" }),
  card("colors", { colors: ["#2f5d3a", "#8aa85c", "#f2b707", "#c75028", "#e8e0d0"] }),
  card("note", {
    title: "Where the sun is",
    note: "Morning: the wall behind the kitchen.\nFrom three in the afternoon: the old pear tree, so the tables go there.",
  }),
  picture(5, "Cups like these, in dark red"),
  card("video", {
    title: "How to lay a gravel path that stays dry",
    url: "https://videos.example/watch",
    image: "picture7.jpg",
    width: 480,
    height: 270,
  }),
  ...[6, 8, 9, 10, 11, 12, 13].map((seed) => picture(seed)),
];

const board = (name: string, more: object = {}): any => ({
  ...{ id: `vision-board:${newId()}`, name, style: "", view: "grid", projectIds: [], agentIds: [], cards: [] },
  updatedAt: now(),
  ...more,
});

export const boards = () => [
  board("Garden behind the shop", { id: "vision-board:garden", projectIds: ["shop"], cards: cards() }),
  board("Labels and tins for the spring teas, second round with the printer", {
    projectIds: ["shop"],
    cards: cards().slice(3, 14),
    updatedAt: now() - 90,
  }),
  board("What I want from this year", { cards: cards().slice(6, 9), updatedAt: now() - 9000 }),
  board("Christmas window", { updatedAt: now() - 99_000 }),
];

function withPalette(board: any) {
  const colors = board.cards.flatMap(({ palette = [], colors = [] }: any) => [...palette, ...colors]);
  return { ...board, palette: [...new Set(colors)].slice(0, 6) };
}

const summary = ({ id, name, projectIds, agentIds, daily, updatedAt, cards }: any) => {
  const pictures = cards.filter(({ kind }: any) => kind === "image").slice(0, 3);
  const colors = cards.find(({ kind }: any) => kind === "colors")?.colors ?? [];
  return {
    id,
    name,
    daily,
    projectIds,
    agentIds,
    updatedAt,
    count: cards.length,
    covers: pictures.map((one: any) => one.image),
    colors,
  };
};

function find({ records }: Workspace, id: string) {
  const found = (records.boards ??= []).find((board) => board.id === id);
  if (!found) throw new Error("This board no longer exists");
  return found;
}

function saveCard(board: any, { id, ...more }: any) {
  const known = board.cards.find((one: any) => one.id === id);
  if (known) return Object.assign(known, more);
  board.cards.push(card(more.kind, more));
  return board.cards.at(-1);
}

let pictureCount = 20;
const places = ["x", "y", "w", "rot"];

const queries: Record<string, (payload: any, workspace: Workspace) => unknown> = {
  list: (_, { records }) => ({ boards: (records.boards ?? []).map(summary) }),
  board: ({ id }, workspace) => withPalette(find(workspace, id)),
  daily: (_, { records }) => {
    const board = records.boards?.find(({ cards }) => cards.length > 0);
    return board ? { board: { id: board.id, name: board.name }, card: board.cards[1] ?? board.cards[0] } : null;
  },
  fetchLink: ({ url }) => {
    if (!URL.canParse(url)) throw new Error("Use a web address starting with https://");
    const site = new URL(url).host;
    return {
      url,
      title: `A page of ${site}`,
      site,
      description: "",
      images: [1, 2, 3, 4].map((index) => `${url}/${index}.jpg`),
      video: false,
    };
  },
  searchPhotos: ({ query }) =>
    ["Hana Dvořáková", "Marek Bureš", "O. Lindqvist", "Petra Nová", "J. Alvarez", "T. Okafor"].map((author, index) => {
      const url = `https://photos.example/${query}/${index}.jpg`;
      return { id: url, title: query, thumbnail: url, url, author, license: "BY 4.0", link: url, source: "example" };
    }),
  previews: ({ urls }) =>
    Object.fromEntries(urls.map((url: string) => [url, `/bridge/board/${encodeURIComponent(url)}`])),
};

const changes: typeof queries = {
  saveBoard: (payload, workspace) => {
    if (payload.id) return withPalette(Object.assign(find(workspace, payload.id), payload, { updatedAt: now() }));
    if (!payload.name?.trim()) throw new Error("Give the board a name");
    (workspace.records.boards ??= []).push(board(payload.name, payload));
    return withPalette(workspace.records.boards.at(-1));
  },
  deleteBoard: ({ id }, { records }) => {
    records.boards = records.boards!.filter((board) => board.id !== id);
    return true;
  },
  saveCard: ({ boardId, card }, workspace) => saveCard(find(workspace, boardId), card),
  deleteCard: ({ boardId, id }, workspace) => {
    const board = find(workspace, boardId);
    board.cards = board.cards.filter((card: any) => card.id !== id);
    return true;
  },
  moveCard: ({ boardId, to, id }, workspace) => {
    const board = find(workspace, boardId);
    const moved = board.cards.find((card: any) => card.id === id);
    for (const place of places) delete moved[place];
    find(workspace, to).cards.push(moved);
    board.cards = board.cards.filter((card: any) => card !== moved);
    return true;
  },
  reorder: ({ boardId, ids }, workspace) => {
    const rank = ({ id }: any) => (ids.includes(id) ? ids.indexOf(id) : ids.length);
    find(workspace, boardId).cards.sort((left: any, right: any) => rank(left) - rank(right));
    return true;
  },
  layout: ({ boardId, items }, workspace) => {
    for (const item of items) saveCard(find(workspace, boardId), item);
    return true;
  },
  pictureFiles: ({ paths }) => paths,
  addImage: ({ boardId, path, title }, workspace) => {
    if (path && !/\.(png|jpe?g|webp|gif)$/i.test(path)) throw new Error("This is not a picture Tavrel can show");
    return saveCard(find(workspace, boardId), picture(++pictureCount, title));
  },
  loadPicture: ({ boardId, id }, workspace) =>
    saveCard(find(workspace, boardId), { ...picture(++pictureCount, ""), id, unloaded: undefined }),
  importImages: ({ boardId, urls, page, credits }, workspace) => ({
    added: urls.map((url: string) =>
      saveCard(
        find(workspace, boardId),
        picture(++pictureCount, credits?.[url]?.title, { url: page ?? url, credit: credits?.[url] }),
      ),
    ),
    failed: 0,
  }),
};

export const boardCommands = {
  vision_action: ({ action, payload }: any, workspace: Workspace) => {
    if (queries[action]) return queries[action](payload, workspace);
    const answer = changes[action]!(payload, workspace);
    workspace.emit("quarn:vision-changed", {});
    return answer;
  },
};
