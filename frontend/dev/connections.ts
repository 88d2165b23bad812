/** Calendars and GitHub of the stand-in back end. */

type Answer = (args: any, workspace: { records: Record<string, any[]> }) => unknown;

const day = (days: number) => new Date(Date.now() + days * 86_400_000).toISOString().slice(0, 10);
const event = (start: string, title: string, place: string | null = null, timeZone: string | null = null) => ({
  title,
  start,
  timeZone,
  place,
  end: null,
  repeats: null,
});

export const calendars = [
  { id: "calendar:shop", name: "Shop", url: "https://calendar.example/shop.ics" },
  { id: "calendar:family", name: "Family", url: "https://calendar.example/family.ics" },
  { id: "calendar:club", name: "Football club", url: "https://calendar.example/club.ics" },
];

const events: Record<string, () => object[]> = {
  Shop: () => [
    event(`${day(3)} 08:30`, "Tasting of the spring samples with Kenji Morita and both cafés", "Tea shop, back room"),
    event(`${day(3)} 11:00`, "Call with the tax adviser"),
    event(`${day(4)} 13:00`, "Parcel collection", "Back door"),
  ],
  Family: () => [
    event(day(0), "New Year's Day"),
    event(`${day(0)} 15:00`, "Walk with Hana and the children", "Špilberk, lower gate"),
    event(`${day(3)} 17:30`, "Parents' evening", "Primary school Husova, room 12"),
    event(day(12), "Hana's birthday"),
  ],
};

export const calendarActions: Record<string, Answer> = {
  calendarAgenda: (_, { records }) => ({
    calendars: (records.settings ?? [])
      .filter(({ id, removed }) => id.startsWith("calendar:") && !removed)
      .map(({ id, name }) => ({ id, name, events: events[name]?.() ?? [], ...(!events[name] && { error: true }) })),
  }),
};

const rowsOf = (records: Record<string, any[]>) => (records.settings ??= []);
const change = (records: Record<string, any[]>, id: string, changes: object) =>
  Object.assign(
    rowsOf(records).find((row) => row.id === id),
    changes,
  );

const github: Record<string, Answer> = {
  repositories: () => ["ana/site", "ana/tea-prices"],
  "preview-connect": (payload) => ({ ...payload, private: true, githubIdentity: { login: "ana" }, digest: "seen" }),
  connect: (payload, { records }) => {
    const row = { ...payload, id: "service-connection:1", kind: "service-connection", enabled: true };
    rowsOf(records).push({ ...row, status: "connected" });
    return row;
  },
  check: ({ id }, { records }) => rowsOf(records).find((row) => row.id === id),
  disconnect: ({ id }, { records }) => change(records, id, { enabled: false, status: "disconnected" }),
  "preview-data": ({ id, operation, path = "" }) => ({
    id: `connection-preview:${id}`,
    connectionId: id,
    digest: "read",
    data: {
      operation,
      path,
      fetchedAt: Math.floor(Date.now() / 1000),
      content: JSON.stringify({ path, content: "# Site\n\nHow the shop's pages are built.\n" }),
    },
  }),
  "apply-data": ({ previewId }, { records }) => {
    const connectionId = previewId.replace("connection-preview:", "");
    const read = github["preview-data"]!({ id: connectionId, operation: "file", path: "README.md" }, { records });
    const row = { ...(read as object), id: "connection-snapshot:1", kind: "connection-snapshot", enabled: true };
    rowsOf(records).push(row);
    return row;
  },
  "disable-data": ({ id }, { records }) => change(records, id, { enabled: false }),
};

export const connectionCommands: Record<string, Answer> = {
  calendar_preview: () => events.Family!(),
  connection_action: ({ action, payload }, workspace) => github[action]!(payload, workspace),
};
