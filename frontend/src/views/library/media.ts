import { useEffect, useRef } from "react";
import { call } from "../../bridge/call";
import { listen } from "../../bridge/events";
import type { Post } from "../../bridge/posts";
import { latestFirst } from "../../bridge/records";
import { addressOfShown, letGo } from "../../bridge/shownFiles";
import { useAnswer } from "../../bridge/useAnswer";

/** In the order in which they are offered. */
export const shapes = {
  portrait: { width: 1080, height: 1920 },
  feed: { width: 1080, height: 1350 },
  square: { width: 1080, height: 1080 },
  landscape: { width: 1920, height: 1080 },
} as const;
export type Shape = keyof typeof shapes;

/** A photo or a video of the library: a copy of the person's file, or what was made of others. */
export interface Copy {
  id: string;
  projectId: string;
  name: string;
  path: string;
  type: "image" | "video";
  createdAt: number;
  /** Of a video, if its length is known. */
  seconds?: number;
  /** The run whose agent brought it, and that agent. */
  runId?: string | null;
  agentId?: string;
  /** The person gave it to an agent in a chat, or it was made of such files. */
  chatMedia?: boolean;
  /** What has made it, and of what. */
  mediaJobId?: string;
  /** False where that was stopped or failed before all was made. */
  outputReady?: boolean;
  sources?: string[];
  format?: Shape;
}

/** What is to be made. */
export interface Order {
  sources: string[];
  formats: Shape[];
  options: Options;
}

/** What stays in view, from 0 at the left or top edge to 1. */
export interface Focus {
  focusX: number;
  focusY: number;
}

export interface Options {
  focusX?: number;
  focusY?: number;
  /** By the ids of photos that are made each by itself. */
  focuses?: Record<string, Focus>;
  caption?: string;
  fit?: "blur";
  start?: number;
  duration?: number;
  trimSilence?: true;
  autoCaptions?: true;
  slideshow?: true;
  transition?: string | { type?: string };
  zoom?: "in";
  photoSeconds?: number;
  clipSeconds?: number;
  collage?: { layout?: string };
  carousel?: { slices: number };
  cover?: { time?: number };
  logo?: true | object;
}

export interface Job extends Partial<Order> {
  id: string;
  status: "working" | "ready" | "failed" | "cancelled";
  /** From 0 to 100, all its results together. */
  progress: number;
  createdAt: number;
  runId?: string | null;
  agentId?: string;
  error?: string;
  cancelRequested?: boolean;
  outputs?: { id: string }[];
}

const act = <Answer>(action: string, payload: object) =>
  call("promotion_media_action", { action, payload }) as Promise<Answer>;

export const addFile = (projectId: string, path: string) => act<Copy[]>("importPaths", { projectId, paths: [path] });
export const addBytes = (projectId: string, name: string, base64: string) =>
  act<Copy>("importBytes", { projectId, name, base64 });
/** What the finished jobs of an agent's run have made. */
export const madeBy = (runId: string) => act<Copy[]>("runOutputs", { runId });
/** What makes videos and pictures. Where nothing is fetched for it, the person's system has to bring it. */
export interface Engine {
  installed: boolean;
  sandboxAvailable: boolean;
  downloadBytes: number;
}
export const engine = () => act<Engine>("engine", {});
export const installEngine = () => act<Engine>("installEngine", {});

/** The copy and what it was made of, for an agent that changes it. */
export const revisionSources = (id: string, agentId: string) =>
  act<{ name: string; path: string }[]>("revisionSources", { id, agentId });
export const removeCopy = (id: string) => act<true>("remove", { id });
/** Where it was saved; null when the person has changed their mind. */
export const saveCopy = (id: string) => act<string | null>("export", { id });
const startJob = (projectId: string, order: Order) => act<Job>("start", { projectId, ...order });
export const stopJob = (id: string) => act<true>("cancel", { id });
/** They take the place of those that the post had. */
export const putIntoPost = ({ id, taskId }: Pick<Post, "id" | "taskId">, assetIds: readonly string[]) =>
  act<Post>("attach", { postId: id, taskId, assetIds });
export const letAgentsUse = (projectId: string, enabled: boolean) => act("policy", { projectId, enabled });

declare module "../../bridge/events" {
  interface Events {
    /** Of a job: how far it is. Of a photo or video: something is known about it now, such as its length. */
    "quarn:media-progress": Partial<Job> & { id: string };
  }
}

/** The address of the whole file, for players. */
export const addressOf = async ({ id }: Copy) => addressOfShown(await act<string>("show", { id }));

/** The same in small, as a picture. */
export const smallPicture = (id: string) => `/bridge/media/small/${id}`;
export const largePicture = (id: string) => `/bridge/media/large/${id}`;

export const isWorking = ({ status }: Job) => status === "working";

/** Why there is no result, or which photos had to be left out. */
export const problemOf = ({ status, error }: Job) => (status === "cancelled" ? undefined : error);

/** The lengths that the page had to find out by itself. */
const lengths = new Map<string, Promise<number>>();

function measure(copy: Copy): Promise<number> {
  const known = lengths.get(copy.id);
  if (known) return known;
  const length = addressOf(copy).then(
    (address) =>
      new Promise<number>((resolve) => {
        const video = document.createElement("video");
        const answer = () => {
          video.onloadedmetadata = video.onerror = null;
          resolve(Number.isFinite(video.duration) ? video.duration : 0);
          letGo(video);
        };
        video.preload = "metadata";
        video.onloadedmetadata = video.onerror = answer;
        video.src = address;
      }),
  );
  lengths.set(copy.id, length);
  return length;
}

/** How long the videos among them are, in seconds, by their ids; once all are known. */
export function useLengths(copies: readonly Copy[]): Record<string, number> | undefined {
  const videos = copies.filter(({ type }) => type === "video");
  return useAnswer(
    async () =>
      Object.fromEntries(
        await Promise.all(videos.map(async (copy) => [copy.id, copy.seconds ?? (await measure(copy))])),
      ),
    [videos.map(({ id }) => id).join()],
  ).value as Record<string, number> | undefined;
}

export interface Library {
  /** The newest first. */
  copies?: Copy[];
  jobs: Job[];
  problem?: unknown;
  reload: () => Promise<void>;
  /** Begins to make something and shows it at once. */
  make: (order: Order) => Promise<Job>;
}

const none: Job[] = [];

/** The photos and videos of a project and what is being made of them, agents' work included. Looks anew with other `news`. */
export function useLibrary(projectId: string, news?: unknown): Library {
  const copies = useAnswer(
    async () => (projectId ? latestFirst(await act<Copy[]>("list", { projectId })) : []),
    [projectId, news],
  );
  const jobs = useAnswer(() => (projectId ? act<Job[]>("jobs", { projectId }) : Promise.resolve(none)), [projectId]);
  const all = useRef(none);
  all.current = jobs.value ?? none;

  useEffect(() => {
    const ends = [
      listen("quarn:media-progress", (news) => {
        const known = all.current.some(({ id }) => id === news.id);
        if (known && news.status === "working")
          return jobs.set(all.current.map((job) => (job.id === news.id ? { ...job, ...news } : job)));
        // What was made is there before its job is done.
        void copies.reload().then(jobs.reload);
      }),
      // Agents add pictures without a job, too.
      listen("quarn:task-progress", ({ status }) => status && void copies.reload()),
      listen("bridge:reconnected", () => (void jobs.reload(), void copies.reload())),
    ];
    return () => ends.forEach((end) => end());
  }, [copies.reload, jobs.reload, jobs.set]);

  const make = async (order: Order) => {
    const before = all.current.filter((job) => !isWorking(job) && isSame(job, order)).map(({ id }) => id);
    const job = await startJob(projectId, order);
    jobs.set([job, ...all.current.filter(({ id }) => id !== job.id)]);
    // What an attempt that broke off has left is made anew.
    const leftOver = copies.value?.filter((copy) => copy.outputReady === false && before.includes(copy.mediaJobId!));
    await Promise.all(leftOver?.map(({ id }) => removeCopy(id).catch(() => undefined)) ?? []);
    return job;
  };
  return {
    copies: copies.value,
    jobs: all.current,
    problem: copies.problem ?? jobs.problem,
    reload: copies.reload,
    make,
  };
}

const inOrder = (value: unknown): unknown =>
  value && typeof value === "object" && !Array.isArray(value)
    ? Object.fromEntries(
        Object.entries(value)
          .sort(([left], [right]) => (left < right ? -1 : 1))
          .map(([name, inner]) => [name, inOrder(inner)]),
      )
    : value;
const written = ({ sources, formats, options }: Partial<Order>) => JSON.stringify([sources, formats, inOrder(options)]);

export const isSame = (left: Partial<Order>, right: Partial<Order>) => written(left) === written(right);

/** The latest job that makes, or has made, exactly that. */
export const jobFor = (jobs: readonly Job[], order: Partial<Order>) => jobs.find((job) => isSame(job, order));
