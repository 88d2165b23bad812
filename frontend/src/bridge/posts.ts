import { useEffect } from "react";
import { call } from "./call";
import { type Channel, isSentByHand, useChannels } from "./channels";
import { complete } from "./complete";
import { listen } from "./events";
import { addressOfShown } from "./shownFiles";
import { createStore, loaderOf, useStore } from "./store";
import { useWorkspace } from "./workspace";

/** What the back end tells of another post of the same channel. */
export type Similar = Pick<Post, "id" | "text" | "at"> & { exact: boolean | null; sentAt: number | null };

/** What an agent has written for a channel. */
export interface Post {
  id: string;
  channelId: string;
  text: string;
  title?: string;
  /** Of a letter. */
  to?: string;
  subject?: string;
  placement?: "feed" | "story";
  /** When it goes out, in seconds. */
  at: number;
  /** The person chose that time: it holds whatever the channel says. */
  exact?: boolean;
  status: "draft" | "approved" | "sending" | "sent" | "failed" | "rejected";
  error?: string | null;
  /** It failed or came back from a backup, and may be out all the same. */
  mayBeOut?: boolean;
  /** Resembles it, and the person hasn't taken it back: perhaps only one of them is to go out. */
  similar?: Similar | null;
  /** Paths of pictures and videos. */
  media: string[];
  /** How these files are: goes along with an approval, so that what was seen is approved. */
  mediaState?: string;
  /** The size of each. */
  mediaBytes?: number[];
  agentId?: string;
  taskId?: string;
  projectId?: string | null;
  createdAt: number;
  /** Where it can be seen, in some networks words that say where it lies. */
  url?: string;
  sentAt?: number;
}

export type PostChange = Pick<Post, "id"> &
  Partial<Pick<Post, "text" | "title" | "subject" | "to" | "at" | "exact" | "status" | "url" | "mediaState">> & {
    /** Back among the drafts, it waits for another version of it. */
    rewritten?: boolean;
  };

interface State {
  posts?: Post[];
  problem?: unknown;
}
const state = createStore<State>({});

/** The back end gives no more at once; the oldest that are done stay away. */
export const mostPosts = 300;

const act = <Answer>(action: string, payload: object = {}) =>
  call("publish_action", { action, payload }) as Promise<Answer>;

export const loadPosts = loaderOf(state, async () => ({ posts: complete("posts", await act<Post[]>("posts")) }));

/** All that the page has of them. */
export const knownPosts = (): readonly Post[] => state.get().posts ?? [];

export async function changePost(change: PostChange): Promise<Post> {
  const post = await act<Post>("updatePost", change);
  state.set(({ posts = [] }) => ({ posts: posts.map((one) => (one.id === post.id ? post : one)) }));
  return post;
}

/** Sends what is due now rather than within half a minute. How it went stands in the posts. */
export const sendDuePosts = () =>
  act("tick", { utcOffsetMinutes: -new Date().getTimezoneOffset() }).catch(() => undefined);

/** Where a page finds one of a post's pictures, or a moment of its video. */
export const pictureOfPost = ({ id }: Post, number: number) => `/bridge/media/post/${encodeURIComponent(id)}/${number}`;

/** The address of the whole file, for players. */
export async function mediaOfPost({ id }: Post, path: string): Promise<string> {
  await act("showMedia", { id, path });
  return addressOfShown(path);
}

let followed = false;

function follow() {
  if (followed) return;
  followed = true;
  void loadPosts();
  listen("quarn:task-progress", ({ status }) => status === "posts-updated" && void loadPosts());
  listen("bridge:reconnected", () => void loadPosts());
}

export function usePosts<Part>(select: (state: State) => Part): Part {
  useEffect(follow, []);
  return useStore(state, select);
}

/** For the person: also those that could not be sent, and approved ones that nobody else sends. */
export const isWaiting = ({ status }: Post, channel: Channel | undefined) =>
  status === "draft" || status === "failed" || (status === "approved" && (!channel || isSentByHand(channel)));

export function useWaitingPosts(): number {
  const channels = useChannels();
  const isLoading = useWorkspace(({ state }) => state === "loading");
  const channelOf = (post: Post) => channels.find(({ id }) => id === post.channelId);
  return usePosts(({ posts = [] }) =>
    isLoading ? 0 : posts.filter((post) => isWaiting(post, channelOf(post))).length,
  );
}
