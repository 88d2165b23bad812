import { BackendError } from "../../bridge/call";
import { createStore } from "../../bridge/store";
import { t } from "../../texts/index";
import { computerKey, saveToken, device, nameOfDevice, pairId, markAsRemoved } from "./device";
import { createRelaySender } from "./relay";
import { type ComputerResponse, UnreachableError, type ComputerRequest, sendDirectly } from "./transport";

const send = pairId ? createRelaySender(pairId, computerKey) : sendDirectly;

/** Why the computer can't be reached, and when it answered last, in seconds. Undefined while it answers. */
export const unreachable = createStore<
  { reason: UnreachableError["reason"]; userMessage?: string; since: number } | undefined
>(undefined);
let lastAnswer = Date.now() / 1000;

async function sendRequest(
  request: Omit<ComputerRequest, "headers"> & { headers?: Record<string, string> },
): Promise<ComputerResponse> {
  const { token } = device.get();
  const headers = { ...request.headers, ...(token && { Authorization: `Bearer ${token}` }) };
  let answer: ComputerResponse;
  try {
    answer = await send({ ...request, headers });
    lastAnswer = Date.now() / 1000;
    unreachable.set(undefined);
  } catch (failure) {
    if (failure instanceof UnreachableError)
      unreachable.set({ reason: failure.reason, userMessage: failure.userMessage, since: lastAnswer });
    throw failure;
  }
  if (answer.status === 200) return answer;
  // A request that was sent before the phone was connected again says nothing about the new token.
  if (answer.status === 401 && token && token === device.get().token) markAsRemoved();
  throw new BackendError(
    readJson<{ error?: string }>(answer).error ?? t("The computer doesn't answer.", "Počítač neodpovídá."),
  );
}

export function readJson<Value>({ bytes }: ComputerResponse): Value {
  return JSON.parse(new TextDecoder().decode(bytes) || "{}");
}

export const get = (path: string, timeout?: number) => sendRequest({ method: "GET", path, timeout });

/** Returns a new id by which the computer recognizes a repeated request. `randomUUID` is missing over plain HTTP. */
export const newRequestId = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, "0"))
    .join("")
    .replace(/^(.{8})(.{4}).(.{3}).(.{3})/, "$1-$2-4$3-a$4-");

/**
 * Returns a function that gives the same input the same request id. A form uses one as long as it is open, so that
 * another try does nothing twice.
 */
export function createRequestIds(): (...input: unknown[]) => string {
  const ids = new Map<string, string>();
  return (...input) => {
    const text = JSON.stringify(input);
    ids.set(text, ids.get(text) ?? newRequestId());
    return ids.get(text)!;
  };
}

/**
 * Sends a POST request. If it is repeated with the same `request` because no answer came, it is carried out only once.
 */
export const post = async <Value>(path: string, body: object, request = newRequestId()): Promise<Value> =>
  readJson(
    await sendRequest({
      method: "POST",
      path,
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ ...body, request }),
      timeout: 60_000,
    }),
  );

const binaryHeaders = { "Content-Type": "application/octet-stream" };

/** Maximum file size through a relay, in bytes. */
const maxRelayBytes = 23_500_000;

/** Uploads a file. Returns its path on the computer, for the message that attaches it. */
export async function upload(file: File, signal: AbortSignal, onSent: (part: number) => void): Promise<string> {
  if (pairId && file.size > maxRelayBytes)
    throw t(
      "Through the Tavrel server a file can be at most 25 MB. Send bigger ones at home or through Tailscale.",
      "Přes server Tavrel může mít soubor nejvýš 25 MB. Větší pošlete doma nebo přes Tailscale.",
    );
  const headers = { ...binaryHeaders, "X-File-Name": encodeURIComponent(file.name) };
  const sending = { body: file, timeout: 120_000, signal, onSent };
  const answer = await sendRequest({ method: "POST", path: "/api/upload", headers, ...sending });
  return readJson<{ path: string }>(answer).path;
}

export async function transcribe(sound: Blob, format: string, language: string): Promise<string> {
  const headers = { ...binaryHeaders, "X-Tavrel-Lang": language, "X-Tavrel-Audio": format };
  const answer = await sendRequest({ method: "POST", path: "/api/transcribe", headers, body: sound, timeout: 900_000 });
  return readJson<{ text: string }>(answer).text.trim();
}

export async function connect(code: string, request: string): Promise<void> {
  const { token } = await post<{ token: string }>("/api/pair", { code, name: nameOfDevice() }, request);
  saveToken(token);
}

const pictures = new Map<string, Promise<string>>();

/**
 * Returns the address of a picture. Pictures of the workspace need the token, which an `img` doesn't send, and a relay
 * carries only encrypted requests. Such pictures are fetched first.
 */
export function pictureUrl(path: string): string | Promise<string> {
  if (!pairId && !path.startsWith("/api/")) return path;
  let picture = pictures.get(path);
  if (!picture) {
    picture = get(path, 60_000).then(({ bytes, type }) => URL.createObjectURL(new Blob([bytes], { type })));
    picture.catch(() => pictures.delete(path));
    pictures.set(path, picture);
  }
  return picture;
}
