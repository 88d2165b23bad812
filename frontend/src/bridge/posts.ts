import { useEffect } from "react";
import { call } from "./call";
import { type Channel, isPublishedManually, useChannels } from "./channels";
import { addDefaults } from "./recordDefaults";
import { listen } from "./events";
import { playerUrl } from "./mediaPlayer";
import { createStore, createLoader, useStore } from "./store";
import { useWorkspace } from "./workspace";

/** Data about a similar post of the same channel. */
export type SimilarPost = Pick<Post, "id" | "text" | "at"> & { exact: boolean | null; sentAt: number | null };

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
  similar?: SimilarPost | null;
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
export const maxPosts = 300;

const publishAction = <Answer>(action: string, payload: object = {}) =>
  call("publish_action", { action, payload }) as Promise<Answer>;

export const loadPosts = createLoader(state, async () => ({
  posts: addDefaults("posts", await publishAction<Post[]>("posts")),
}));

/** Returns the posts that the page has loaded. */
export const knownPosts = (): readonly Post[] => state.get().posts ?? [];

export async function changePost(change: PostChange): Promise<Post> {
  const post = await publishAction<Post>("updatePost", change);
  state.set(({ posts = [] }) => ({ posts: posts.map((one) => (one.id === post.id ? post : one)) }));
  return post;
}

/** Publishes due posts now instead of within half a minute. The posts contain the results. */
export const sendDuePosts = () =>
  publishAction("tick", { utcOffsetMinutes: -new Date().getTimezoneOffset() }).catch(() => undefined);

/** Returns the address of one of a post's pictures, or of a still from its video. */
export const postPictureUrl = ({ id }: Post, number: number) =>
  `/bridge/media/post/${encodeURIComponent(id)}/${number}`;

/** Returns the address of the complete file, for players. */
export async function postMediaUrl({ id }: Post, path: string): Promise<string> {
  await publishAction("showMedia", { id, path });
  return playerUrl(path);
}

let isWatching = false;

function watchPosts() {
  if (isWatching) return;
  isWatching = true;
  void loadPosts();
  listen("quarn:task-progress", ({ status }) => status === "posts-updated" && void loadPosts());
  listen("bridge:reconnected", () => void loadPosts());
}

export function usePosts<Part>(select: (state: State) => Part): Part {
  useEffect(watchPosts, []);
  return useStore(state, select);
}

/**
 * Whether the post waits for the user. This includes failed posts, and approved ones that have to be published
 * manually.
 */
export const isWaiting = ({ status }: Post, channel: Channel | undefined) =>
  status === "draft" || status === "failed" || (status === "approved" && (!channel || isPublishedManually(channel)));

export function useWaitingPostCount(): number {
  const channels = useChannels();
  const isLoading = useWorkspace(({ state }) => state === "loading");
  const channelOf = (post: Post) => channels.find(({ id }) => id === post.channelId);
  return usePosts(({ posts = [] }) =>
    isLoading ? 0 : posts.filter((post) => isWaiting(post, channelOf(post))).length,
  );
}
