import { useEffect } from "react";
import { call } from "./call";
import { type Channel, isSentByHand, useChannels } from "./channels";
import { complete } from "./complete";
import { listen } from "./events";
import { addressOfShown } from "./shownFiles";
import { createStore, loaderOf, useStore } from "./store";
import { useWorkspace } from "./workspace";

/** Data about a similar post of the same channel. */
export type Similar = Pick<Post, "id" | "text" | "at"> & { exact: boolean | null; sentAt: number | null };

/** A post that an agent has written for a channel. */
export interface Post {
  id: string;
  channelId: string;
  text: string;
  title?: string;
  /** Recipient and subject of an email. */
  to?: string;
  subject?: string;
  placement?: "feed" | "story";
  /** When the post is published, in seconds. */
  at: number;
  /** The user chose this time, so it may be before the channel's daily send time. The daily limit still applies. */
  exact?: boolean;
  status: "draft" | "approved" | "sending" | "sent" | "failed" | "rejected";
  error?: string | null;
  /** The post failed or was restored from a backup, and may have been published all the same. */
  mayBeOut?: boolean;
  /** A similar post that the user has not rejected. Perhaps only one of the two should be published. */
  similar?: Similar | null;
  /** Paths of pictures and videos. */
  media: string[];
  /** State of these files. Sent with an approval, so that exactly what the user saw is approved. */
  mediaState?: string;
  /** Size of each file. */
  mediaBytes?: number[];
  agentId?: string;
  taskId?: string;
  projectId?: string | null;
  createdAt: number;
  /** Address of the published post. Some networks give a description of its location instead. */
  url?: string;
  sentAt?: number;
}

export type PostChange = Pick<Post, "id"> &
  Partial<Pick<Post, "text" | "title" | "subject" | "to" | "at" | "exact" | "status" | "url" | "mediaState">> & {
    /** The post returns to the drafts because the user has asked for another version. */
    rewritten?: boolean;
  };

interface State {
  posts?: Post[];
  problem?: unknown;
}
const state = createStore<State>({});

/** Maximum number of posts that the back end returns. The oldest finished ones are left out. */
export const mostPosts = 300;

const act = <Answer>(action: string, payload: object = {}) =>
  call("publish_action", { action, payload }) as Promise<Answer>;

export const loadPosts = loaderOf(state, async () => ({ posts: complete("posts", await act<Post[]>("posts")) }));

/** Returns the posts that the page has loaded. */
export const knownPosts = (): readonly Post[] => state.get().posts ?? [];

export async function changePost(change: PostChange): Promise<Post> {
  const post = await act<Post>("updatePost", change);
  state.set(({ posts = [] }) => ({ posts: posts.map((one) => (one.id === post.id ? post : one)) }));
  return post;
}

/** Publishes due posts now instead of within half a minute. The posts contain the results. */
export const sendDuePosts = () =>
  act("tick", { utcOffsetMinutes: -new Date().getTimezoneOffset() }).catch(() => undefined);

/** Returns the address of one of a post's pictures, or of a still from its video. */
export const pictureOfPost = ({ id }: Post, number: number) => `/bridge/media/post/${encodeURIComponent(id)}/${number}`;

/** Returns the address of the complete file, for players. */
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

/**
 * Whether the post waits for the user. This includes failed posts, and approved ones that have to be published
 * manually.
 */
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
