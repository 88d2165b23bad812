import { Refusal } from "../../bridge/call";
import { createStore } from "../../bridge/store";
import { t } from "../../texts";
import { computerKey, connected, device, nameOfDevice, pair, shutOut } from "./device";
import { relay } from "./relay";
import { type Answer, Away, type Request, straight } from "./road";

const send = pair ? relay(pair, computerKey) : straight;

/** Why nobody answers, and when somebody did so last, in seconds. */
export const away = createStore<{ why: Away["why"]; says?: string; since: number } | undefined>(undefined);
let lastAnswer = Date.now() / 1000;

async function ask(request: Omit<Request, "headers"> & { headers?: Record<string, string> }): Promise<Answer> {
  const { token } = device.get();
  const headers = { ...request.headers, ...(token && { Authorization: `Bearer ${token}` }) };
  let answer: Answer;
  try {
    answer = await send({ ...request, headers });
    lastAnswer = Date.now() / 1000;
    away.set(undefined);
  } catch (failure) {
    if (failure instanceof Away) away.set({ why: failure.why, says: failure.says, since: lastAnswer });
    throw failure;
  }
  if (answer.status === 200) return answer;
  // A request that was on its way while the phone was connected anew says nothing of the new token.
  if (answer.status === 401 && token && token === device.get().token) shutOut();
  throw new Refusal(
    readJson<{ error?: string }>(answer).error ?? t("The computer doesn't answer.", "Počítač neodpovídá."),
  );
}

export function readJson<Value>({ bytes }: Answer): Value {
  return JSON.parse(new TextDecoder().decode(bytes) || "{}");
}

export const get = (path: string, time?: number) => ask({ method: "GET", path, time });

/** By its name the computer knows a request that comes again. Over plain http there is no `randomUUID`. */
export const newRequest = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, "0"))
    .join("")
    .replace(/^(.{8})(.{4}).(.{3}).(.{3})/, "$1-$2-4$3-a$4-");

/** For a form: as long as it is open, the same wish has the same name, so that another try does nothing twice. */
export function nameWishes(): (...wish: unknown[]) => string {
  const names = new Map<string, string>();
  return (...wish) => {
    const text = JSON.stringify(wish);
    names.set(text, names.get(text) ?? newRequest());
    return names.get(text)!;
  };
}

/** Whoever gives the same `request` once more, because no answer came, has it done once. */
export const post = async <Value>(path: string, body: object, request = newRequest()): Promise<Value> =>
  readJson(
    await ask({
      method: "POST",
      path,
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ ...body, request }),
      time: 60_000,
    }),
  );

const bytes = { "Content-Type": "application/octet-stream" };

/** More than a relay carries at once. */
const mostByRelay = 23_500_000;

/** Gives the path under which the file lies on the computer, for the message that takes it along. */
export async function upload(file: File, signal: AbortSignal, onSent: (part: number) => void): Promise<string> {
  if (pair && file.size > mostByRelay)
    throw t(
      "Through the Tavrel server a file can be at most 25 MB. Send bigger ones at home or through Tailscale.",
      "Přes server Tavrel může mít soubor nejvýš 25 MB. Větší pošlete doma nebo přes Tailscale.",
    );
  const headers = { ...bytes, "X-File-Name": encodeURIComponent(file.name) };
  const sending = { body: file, time: 120_000, signal, onSent };
  const answer = await ask({ method: "POST", path: "/api/upload", headers, ...sending });
  return readJson<{ path: string }>(answer).path;
}

export async function transcribe(sound: Blob, form: string, language: string): Promise<string> {
  const headers = { ...bytes, "X-Tavrel-Lang": language, "X-Tavrel-Audio": form };
  const answer = await ask({ method: "POST", path: "/api/transcribe", headers, body: sound, time: 900_000 });
  return readJson<{ text: string }>(answer).text.trim();
}

export async function connect(code: string, request: string): Promise<void> {
  const { token } = await post<{ token: string }>("/api/pair", { code, name: nameOfDevice() }, request);
  connected(token);
}

const pictures = new Map<string, Promise<string>>();

/** Pictures of the workspace want the token, which an `img` doesn't send; a relay carries sealed requests only. */
export function pictureAt(path: string): string | Promise<string> {
  if (!pair && !path.startsWith("/api/")) return path;
  let picture = pictures.get(path);
  if (!picture) {
    picture = get(path, 60_000).then(({ bytes, type }) => URL.createObjectURL(new Blob([bytes], { type })));
    picture.catch(() => pictures.delete(path));
    pictures.set(path, picture);
  }
  return picture;
}
