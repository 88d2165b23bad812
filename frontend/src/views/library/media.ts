import { useEffect, useRef } from "react";
import { call } from "../../bridge/call";
import { listen } from "../../bridge/events";
import type { Post } from "../../bridge/posts";
import { latestFirst } from "../../bridge/records";
import { playerUrl, releasePlayer } from "../../bridge/mediaPlayer";
import { useAsync } from "../../bridge/useAsync";

/** Sizes of the results in pixels, in the order in which they are offered. */
export const shapes = {
  portrait: { width: 1080, height: 1920 },
  feed: { width: 1080, height: 1350 },
  square: { width: 1080, height: 1080 },
  landscape: { width: 1920, height: 1080 },
} as const;
export type Shape = keyof typeof shapes;

/** A photo or video of the library: a copy of the user's file, or made from others. */
export interface LibraryCopy {
  id: string;
  projectId: string;
  name: string;
  path: string;
  type: "image" | "video";
  createdAt: number;
  /** Length of a video, if known. */
  seconds?: number;
  /** The run that added it, and the agent of that run. */
  runId?: string | null;
  agentId?: string;
  /** The user gave it to an agent in a chat, or it was made from such files. */
  chatMedia?: boolean;
  /** Id of the job that has made it from `sources`. */
  mediaJobId?: string;
  /** False if the job was stopped or failed before all its results were finished. */
  outputReady?: boolean;
  sources?: string[];
  format?: Shape;
}

/** Request for videos or pictures to make. */
export interface JobRequest {
  sources: string[];
  formats: Shape[];
  options: Options;
}

/** The point that stays in view, from 0 at the left or top edge to 1. */
export interface Focus {
  focusX: number;
  focusY: number;
}

export interface Options {
  focusX?: number;
  focusY?: number;
  /** By photo id, if several photos are processed one by one. */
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

export interface Job extends Partial<JobRequest> {
  id: string;
  status: "working" | "ready" | "failed" | "cancelled";
  /** From 0 to 100, for all results together. */
  progress: number;
  createdAt: number;
  runId?: string | null;
  agentId?: string;
  error?: string;
  cancelRequested?: boolean;
  outputs?: { id: string }[];
}

const mediaAction = <Answer>(action: string, payload: object) =>
  call("promotion_media_action", { action, payload }) as Promise<Answer>;

export const addFile = (projectId: string, path: string) =>
  mediaAction<LibraryCopy[]>("importPaths", { projectId, paths: [path] });
export const addBytes = (projectId: string, name: string, base64: string) =>
  mediaAction<LibraryCopy>("importBytes", { projectId, name, base64 });
/** Returns the results of the finished jobs of an agent's run. */
export const runOutputs = (runId: string) => mediaAction<LibraryCopy[]>("runOutputs", { runId });
/**
 * State of FFmpeg, which makes videos and pictures. If `downloadBytes` is 0, the user has to install it on the system.
 */
export interface Engine {
  installed: boolean;
  sandboxAvailable: boolean;
  downloadBytes: number;
}
export const engine = () => mediaAction<Engine>("engine", {});
export const installEngine = () => mediaAction<Engine>("installEngine", {});

/** Returns the file and its sources, for an agent that changes it. */
export const revisionSources = (id: string, agentId: string) =>
  mediaAction<{ name: string; path: string }[]>("revisionSources", { id, agentId });
export const removeCopy = (id: string) => mediaAction<true>("remove", { id });
/** Returns the path of the saved file, null if the user has canceled. */
export const saveCopy = (id: string) => mediaAction<string | null>("export", { id });
const startJob = (projectId: string, request: JobRequest) => mediaAction<Job>("start", { projectId, ...request });
export const stopJob = (id: string) => mediaAction<true>("cancel", { id });
/** Replaces the media of the post. */
export const setPostMedia = ({ id, taskId }: Pick<Post, "id" | "taskId">, assetIds: readonly string[]) =>
  mediaAction<Post>("attach", { postId: id, taskId, assetIds });
export const setAgentAccess = (projectId: string, enabled: boolean) => mediaAction("policy", { projectId, enabled });

declare module "../../bridge/events" {
  interface Events {
    /** Progress of a job, or new data on a photo or video, such as its length. */
    "quarn:media-progress": Partial<Job> & { id: string };
  }
}

/** Returns the URL of the whole file, for players. */
export const mediaUrl = async ({ id }: LibraryCopy) => playerUrl(await mediaAction<string>("show", { id }));

/** Returns the URL of a thumbnail, also for videos. */
export const smallPictureUrl = (id: string) => `/bridge/media/small/${id}`;
export const largePictureUrl = (id: string) => `/bridge/media/large/${id}`;

export const isWorking = ({ status }: Job) => status === "working";

/** Returns why a job has no result, or which photos were left out. */
export const problemOf = ({ status, error }: Job) => (status === "cancelled" ? undefined : error);

/** Lengths that the page had to measure itself, by id. */
const lengths = new Map<string, Promise<number>>();

function measure(copy: LibraryCopy): Promise<number> {
  const known = lengths.get(copy.id);
  if (known) return known;
  const length = mediaUrl(copy).then(
    (url) =>
      new Promise<number>((resolve) => {
        const video = document.createElement("video");
        const answer = () => {
          video.onloadedmetadata = video.onerror = null;
          resolve(Number.isFinite(video.duration) ? video.duration : 0);
          releasePlayer(video);
        };
        video.preload = "metadata";
        video.onloadedmetadata = video.onerror = answer;
        video.src = url;
      }),
  );
  lengths.set(copy.id, length);
  return length;
}

/** Returns the lengths of the videos in seconds by id, undefined until all are known. */
export function useLengths(copies: readonly LibraryCopy[]): Record<string, number> | undefined {
  const videos = copies.filter(({ type }) => type === "video");
  return useAsync(
    async () =>
      Object.fromEntries(
        await Promise.all(videos.map(async (copy) => [copy.id, copy.seconds ?? (await measure(copy))])),
      ),
    [videos.map(({ id }) => id).join()],
  ).value as Record<string, number> | undefined;
}

export interface Library {
  /** The newest come first. */
  copies?: LibraryCopy[];
  jobs: Job[];
  problem?: unknown;
  reload: () => Promise<void>;
  /** Starts a job and shows it at once. */
  make: (request: JobRequest) => Promise<Job>;
}

const none: Job[] = [];

/**
 * Returns the photos, videos and jobs of a project, including those of agents. Reloads the files if `reloadKey` changes.
 */
export function useLibrary(projectId: string, reloadKey?: unknown): Library {
  const copies = useAsync(
    async () => (projectId ? latestFirst(await mediaAction<LibraryCopy[]>("list", { projectId })) : []),
    [projectId, reloadKey],
  );
  const jobs = useAsync(
    () => (projectId ? mediaAction<Job[]>("jobs", { projectId }) : Promise.resolve(none)),
    [projectId],
  );
  const all = useRef(none);
  all.current = jobs.value ?? none;

  useEffect(() => {
    const cleanups = [
      listen("quarn:media-progress", (progress) => {
        const known = all.current.some(({ id }) => id === progress.id);
        if (known && progress.status === "working")
          return jobs.set(all.current.map((job) => (job.id === progress.id ? { ...job, ...progress } : job)));
        // Loads the files first, so that the results are there when their job is shown as finished.
        void copies.reload().then(jobs.reload);
      }),
      // Agents also add pictures without a job.
      listen("quarn:task-progress", ({ status }) => status && void copies.reload()),
      listen("bridge:reconnected", () => (void jobs.reload(), void copies.reload())),
    ];
    return () => cleanups.forEach((cleanUp) => cleanUp());
  }, [copies.reload, jobs.reload, jobs.set]);

  const make = async (request: JobRequest) => {
    const before = all.current.filter((job) => !isWorking(job) && isSame(job, request)).map(({ id }) => id);
    const job = await startJob(projectId, request);
    jobs.set([job, ...all.current.filter(({ id }) => id !== job.id)]);
    // Removes what an interrupted attempt has left, since it is made again.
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

const sortMembers = (value: unknown): unknown =>
  value && typeof value === "object" && !Array.isArray(value)
    ? Object.fromEntries(
        Object.entries(value)
          .sort(([left], [right]) => (left < right ? -1 : 1))
          .map(([name, inner]) => [name, sortMembers(inner)]),
      )
    : value;
const requestKey = ({ sources, formats, options }: Partial<JobRequest>) =>
  JSON.stringify([sources, formats, sortMembers(options)]);

export const isSame = (left: Partial<JobRequest>, right: Partial<JobRequest>) => requestKey(left) === requestKey(right);

/** Returns the latest job for exactly this request. */
export const latestJobFor = (jobs: readonly Job[], request: Partial<JobRequest>) =>
  jobs.find((job) => isSame(job, request));
