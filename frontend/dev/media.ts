/** Library of the stand-in back end. Its photos are generated, and all its videos are the same short clip. */
import { readFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import type { Workspace } from "./standInBackEnd";

const now = () => Math.floor(Date.now() / 1000);

const copy = (id: string, more: object = {}) => ({
  id: `media-${id}`,
  kind: "promotion-asset",
  projectId: "shop",
  path: `/home/me/library/${id}`,
  name: `${id}.jpg`,
  type: "image",
  bytes: 2_400_000,
  createdAt: now() - 9000,
  runId: null,
  ...more,
});
const clip = (id: string, seconds: number, more = {}) =>
  copy(id, { type: "video", name: `${id}.mp4`, seconds, ...more });

const breads = ["rye", "rolls", "braid", "loaf", "crust", "dough", "flour", "oven", "shelf", "window", "morning"];

export const media = () => [
  ...breads.map((name) => copy(name)),
  clip("baking", 38),
  clip("street", 72),
  copy("board", { agentId: "ada", runId: "together", mediaJobId: "media-job-old", format: "square" }),
  clip("short", 14, { agentId: "ada", runId: "together", mediaJobId: "media-job-old", format: "portrait" }),
];

export const jobs = () => [
  {
    id: "media-job-cut",
    projectId: "shop",
    status: "failed",
    progress: 1,
    createdAt: now() - 5000,
    agentId: "ada",
    runId: "together",
    sources: ["media-rye", "media-rolls"],
    formats: ["square"],
    options: { collage: { layout: "hero" } },
    error: "Media preparation was interrupted. Start a new job; nothing is automatically replayed",
  },
];

/** Simulates a job that takes a few seconds and reports its progress. */
function simulateJob(job: any, { records, emit }: Workspace) {
  const update = (changes: object) => emit("quarn:media-progress", Object.assign(job, changes));
  const timer = setInterval(() => {
    if (job.cancelRequested) update({ status: "cancelled", error: "Media preparation cancelled" });
    else if (job.progress < 100) update({ progress: Math.min(100, job.progress + 20) });
    else {
      const isVideo = job.options.slideshow || job.sources.some((id: string) => /baking|street|short/.test(id));
      const outputs = job.formats.map((format: string) => {
        const result = { mediaJobId: job.id, projectId: job.projectId, sources: job.sources, format, createdAt: now() };
        const name = `${job.id.slice(-4)}-${format}`;
        return isVideo && !job.options.cover ? clip(name, 14, result) : copy(name, result);
      });
      records.media!.push(...outputs);
      update({ status: "ready", outputs });
    }
    if (job.status !== "working") clearInterval(timer);
  }, 500);
}

const actions: Record<string, (payload: any, workspace: Workspace) => unknown> = {
  engine: () => ({ installed: true, sandboxAvailable: true, downloadBytes: 0 }),
  list: ({ projectId }, { records }) => (records.media ??= []).filter((one) => one.projectId === projectId),
  jobs: ({ projectId }, { records }) => (records.jobs ??= []).filter((job) => job.projectId === projectId).toReversed(),
  start: (request, workspace) => {
    const job = {
      ...request,
      id: `media-job-${crypto.randomUUID()}`,
      status: "working",
      progress: 0,
      createdAt: now(),
    };
    (workspace.records.jobs ??= []).push(job);
    simulateJob(job, workspace);
    return job;
  },
  cancel: ({ id }, { records }) =>
    Boolean(
      Object.assign(
        records.jobs!.find((job) => job.id === id),
        { cancelRequested: true },
      ),
    ),
  show: ({ id }) => id,
  importPaths: ({ projectId, paths: [path] }, { records }) => {
    if (!/\.(jpe?g|png|webp|mp4|mov|webm)$/i.test(path))
      throw new Error("Choose a JPG, PNG, WebP, MP4, MOV or WebM file");
    const more = { projectId, name: path.split("/").pop(), createdAt: now() };
    const id = crypto.randomUUID();
    (records.media ??= []).push(/\.(mp4|mov|webm)$/i.test(path) ? clip(id, 9, more) : copy(id, more));
    return records.media.slice(-1);
  },
  remove: ({ id }, { records }) => {
    const { name } = records.media!.find((one) => one.id === id)!;
    if (records.posts?.some(({ media }) => media.some((file: string) => file.endsWith(`/${name}`))))
      throw new Error("This copy is used by a post or active task; keep it until those references are removed");
    records.media = records.media!.filter((one) => one.id !== id);
    return true;
  },
  export: ({ id }) => `/home/me/Pictures/${id}.mp4`,
  policy: ({ projectId, enabled }, { records }) => {
    const row = { id: `promotion-media:${projectId}`, enabled };
    records.settings = [...(records.settings ?? []).filter(({ id }) => id !== row.id), row];
    return row;
  },
  runOutputs: ({ runId }, { records }) => (records.media ?? []).filter((one) => one.runId === runId),
};

export const mediaCommands = {
  promotion_media_action: ({ action, payload }: any, workspace: Workspace) => actions[action]!(payload, workspace),
};

const hash = (text: string) => [...text].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) >>> 0, 7);

/** Draws a loaf or some rolls on a board. The same name always gives the same picture. */
export function drawPhoto(request: IncomingMessage, response: ServerResponse) {
  const seed = hash(request.url!.replace(/^\/(small|large)\//, ""));
  const [width, height] = seed % 3 ? [480, 360] : [360, 480];
  const board = ["#8b6548", "#2f5a55", "#d9cbb4", "#5f7f93", "#3b2a20", "#b08a5e"][seed % 6];
  const crust = ["#d08a3c", "#5a3520", "#e2b672", "#a8602c"][(seed >>> 3) % 4];
  const count = [1, 3, 6][(seed >>> 5) % 3]!;
  const loaves = Array.from({ length: count }, (_, index) => {
    const across = Math.min(3, count);
    const [x, y] = [((index % across) + 0.5) / across, (Math.floor(index / across) + 0.5) / Math.ceil(count / across)];
    const size = count === 1 ? 130 : 62;
    return `<g transform="translate(${x * width} ${y * height}) rotate(${(seed >>> 4) % 50})"><ellipse rx="${size}" ry="${size * 0.68}" fill="${crust}"/><path d="M${-size / 2} -12q${size / 4} 16 0 34M0 -20q${size / 4} 20 0 44M${size / 2} -14q${size / 4} 14 0 32" stroke="#fff4" stroke-width="7" fill="none" stroke-linecap="round"/></g>`;
  });
  response.setHeader("Content-Type", "image/svg+xml");
  response.end(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><rect width="100%" height="100%" fill="${board}"/>${loaves.join("")}</svg>`,
  );
}

export function sendClip(_: IncomingMessage, response: ServerResponse) {
  response.setHeader("Content-Type", "video/mp4");
  response.end(readFileSync(new URL("clip.mp4", import.meta.url)));
}
