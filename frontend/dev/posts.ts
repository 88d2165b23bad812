/**
 * Channels and posts of the stand-in back end. Its networks accept everything, and every sign-in succeeds by itself.
 */
import { mailActions } from "./mail.ts";
import type { Workspace } from "./standInBackEnd.ts";

const now = () => Math.floor(Date.now() / 1000);
const day = 86_400;

/** Returns the time at this hour in `days` days, in seconds. */
const at = (days: number, hour: number) => {
  const time = new Date();
  time.setDate(time.getDate() + days);
  time.setHours(hour, 0, 0, 0);
  return Math.floor(time.getTime() / 1000);
};

const channel = (platform: string, name: string, more = {}) => ({
  id: `publish-channel:${platform}`,
  kind: "publish-channel",
  platform,
  name,
  mode: "approve",
  enabled: true,
  dailyLimit: 3,
  projectId: "shop",
  credentials: {},
  ...more,
});

export const promotionSettings = () => [
  channel("instagram", "teashop.example", { credentials: { igUserId: "17", pageId: "12", pageToken: "saved" } }),
  channel("facebook", "The tea shop in Linden Street", { credentials: { pageId: "12", pageToken: "saved" } }),
  channel("discord", "Friends of tea", { credentials: { webhook: "saved" } }),
  channel("linkedin", "Cleo Marsh", {
    credentials: { connectionId: "promotion-account:linkedin", connectionRevision: "1" },
  }),
  {
    id: "promotion-account:linkedin",
    kind: "promotion-account",
    service: "linkedin",
    name: "Cleo Marsh",
    clientId: "86teashop",
    hasClientSecret: true,
    projectId: "shop",
    revision: "1",
    status: "authorized",
    signInEndsAt: now() + 4 * day,
  },
  {
    id: "promo-rhythm-shop",
    projectId: "shop",
    slots: ["Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday", "Sunday"]
      .filter((_, index) => index % 3 === 0)
      .map((name) => ({ day: name, time: "21:30", type: "photo", network: "instagram", note: "the best of the week" })),
  },
];

const post = (id: string, platform: string, text: string, more = {}) => ({
  id: `post-${id}`,
  kind: "post",
  channelId: `publish-channel:${platform}`,
  text,
  title: "",
  subject: "",
  to: "",
  placement: "feed",
  at: at(1, 17),
  status: "draft",
  media: [],
  agentId: "cleo",
  taskId: "run-1",
  projectId: "shop",
  createdAt: now() - 4000,
  ...more,
});

export const posts = () => [
  post(
    "rye",
    "instagram",
    "Tomorrow the first leaves of the spring harvest arrive, twelve tins. Write to us before eight, and yours waits on the shelf with your name on it. Picked by hand, as long as they last.\n\n#greentea #teashop",
    { media: ["/home/me/library/rye.jpg"] },
  ),
  post("oven", "instagram", "Good morning. The kettle has been on since seven.", {
    media: ["/home/me/library/baking.mp4"],
    at: at(0, 7),
    status: "failed",
    mayBeOut: true,
    error: "Tavrel se zavřelo během odesílání. Zkontrolujte, jestli příspěvek vyšel, a případně ho schvalte znovu.",
  }),
  post(
    "shelf",
    "facebook",
    "Wednesday is tasting day. Four teas, small cups, no hurry. Who wants a chair kept? A comment here is enough.",
    {
      media: ["/home/me/library/shelf.jpg", "/home/me/library/window.jpg"],
      at: at(3, 17),
    },
  ),
  post("long", "discord", "What we learned about water. ".repeat(60), { at: at(4, 9) }),
  post("window", "facebook", "The window is ready for spring.", {
    media: ["/home/me/library/window.jpg"],
    at: at(2, 9),
    status: "approved",
  }),
  post("sunday", "instagram", "Sunday starts here.", {
    media: ["/home/me/library/braid.jpg"],
    at: now() - 2 * day,
    status: "sent",
    sentAt: now() - 2 * day,
    url: "https://www.instagram.com/p/sunday/",
  }),
];

/** Publishes the posts that are due, as the program does regularly. */
function publishDue(_: unknown, { records, emit }: Workspace) {
  const due = (records.posts ?? []).filter(({ status, at }) => status === "approved" && at <= now());
  for (const one of due) Object.assign(one, { status: "sent", sentAt: now(), url: `https://example.com/${one.id}` });
  if (due.length > 0) emit("quarn:task-progress", { status: "posts-updated" });
  return due.map(({ id, status }) => ({ id, status }));
}

const save = ({ value }: any, { records }: Workspace) => {
  const row = { ...value, kind: "publish-channel" };
  records.settings = [...(records.settings ?? []).filter(({ id }) => id !== row.id), row];
  return row;
};

const actions: Record<string, (payload: any, workspace: Workspace) => unknown> = {
  ...mailActions,
  tick: publishDue,
  posts: (_, { records: { posts = [] } }) =>
    posts.map((one) => ({
      ...one,
      similar: posts.find(({ id, status }) => one.similarTo?.includes(id) && status !== "rejected"),
    })),
  updatePost: ({ id, ...changes }, { records, emit }) => {
    const found = records.posts?.find((one) => one.id === id);
    if (!found) throw new Error("Post not found");
    if (found.status === "sent" || found.status === "sending") throw new Error("This post was already published");
    emit("quarn:task-progress", { status: "posts-updated" });
    return Object.assign(found, changes, changes.status && { error: null, mayBeOut: undefined });
  },
  showMedia: () => true,
  saveChannel: save,
  testChannel: ({ id }, { records }) => {
    const found = records.settings?.find((row) => row.id === id);
    if (found.platform === "email") return { account: "hello@teashop.example · 412 messages, 3 unread" };
    if (/wrong/.test(found.credentials.webhook ?? "")) {
      found.signedOut = true;
      throw new Error("Discord check failed (HTTP 401): Unauthorized");
    }
    return { account: found.credentials.username ?? "Horák Bakery" };
  },
};

const connectionActions: typeof actions = {
  save: ({ id, clientSecret, ...value }, { records }) => {
    const row = {
      id: id || `promotion-account:${crypto.randomUUID()}`,
      kind: "promotion-account",
      status: id ? "authorized" : "not-connected",
      ...value,
      hasClientSecret: Boolean(clientSecret),
      revision: crypto.randomUUID(),
    };
    records.settings = [...(records.settings ?? []).filter((one) => one.id !== row.id), row];
    return row;
  },
  connect: ({ id, channel }, workspace) => {
    if (channel) save({ value: channel }, workspace);
    else workspace.records.settings!.find((row) => row.id === id)!.status = "authorized";
    return { id: "session", status: "waiting" };
  },
  session: () => ({ id: "session", status: "connected" }),
  cancel: () => ({ id: "session", status: "cancelled" }),
  check: ({ id }, { records }) =>
    Object.assign(
      records.settings!.find((row) => row.id === id)!,
      { identity: { name: "Anna Horák", sub: "1" } },
    ),
  disconnect: ({ id }, { records }) =>
    Object.assign(
      records.settings!.find((row) => row.id === id)!,
      { status: "not-connected" },
    ),
  createChannel: ({ id, privacy }, workspace) => {
    const account = workspace.records.settings!.find((row) => row.id === id)!;
    return save(
      {
        value: channel(account.service, account.name, {
          projectId: account.projectId,
          credentials: { connectionId: id, connectionRevision: account.revision, privacy },
        }),
      },
      workspace,
    );
  },
  // The folders are on the second page, as if the first one had only photos.
  browseFiles: ({ folder, cursor }) => ({
    folder: folder ?? "root",
    items:
      folder || !cursor
        ? []
        : ["Bread", "Shop", "Invoices"].map((name) => ({ id: name, name, folder: true, bytes: 0 })),
    cursor: folder || cursor ? null : "2",
  }),
  listFiles: () => ({
    folder: "Bread",
    items: ["rye.jpg", "rolls.jpg"].map((name) => ({ id: name, name, folder: false, bytes: 2_000_000 })),
    cursor: null,
  }),
  selectFolder: ({ id, folder }, { records }) =>
    Object.assign(
      records.settings!.find((row) => row.id === id)!,
      { rootId: folder, folderName: folder },
    ),
  importFile: ({ id, fileId }, { records }) => {
    const { projectId } = records.settings!.find((row) => row.id === id)!;
    const copy = { id: `cloud-${fileId}`, projectId, name: fileId, type: "image", createdAt: now(), runId: null };
    (records.media ??= []).push(copy);
    return copy;
  },
};

export const postCommands = {
  publish_action: ({ action, payload }: any, workspace: Workspace) => actions[action]!(payload, workspace),
  promotion_account_action: ({ action, payload }: any, workspace: Workspace) =>
    connectionActions[action]!(payload, workspace),
};
