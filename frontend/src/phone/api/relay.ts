import { t } from "../../texts/index";
import { type ComputerResponse, UnreachableError, type ComputerRequest } from "./transport";

// Connection through a relay, which sees only encrypted messages.

const { subtle } = globalThis.crypto ?? {};
const curve = { name: "ECDH", namedCurve: "P-256" };
const connectTimeout = 12_000;
const busyTimeout = 60_000;
const readTimeout = 20_000;
const timeoutFor = (bytes: number) => (bytes > 1_000_000 ? 600_000 : 90_000);
/**
 * Milliseconds without a message after which a connection may be dead. While the page is visible, one arrives every few
 * seconds.
 */
const maxSilence = 30_000;
/** Milliseconds without a message after which a connection that has left a request unanswered is probably dead. */
const shortSilence = 5000;
/**
 * Like shortSilence, but shortly after a part of a large request was sent. On a slow connection, the phone's buffers can
 * take minutes to empty, and nothing arrives meanwhile.
 */
const uploadSilence = 180_000;

/**
 * Maximum number of pieces of a request; the computer accepts 61. The smaller the pieces, the sooner other requests get
 * in between.
 */
const maxPieces = 60;
const minPieceLength = 50_000;

const computerOffline = () =>
  new UnreachableError(
    t(
      "The computer is not available. Is it on with Tavrel running?",
      "Počítač není dostupný. Je zapnutý a běží na něm Tavrel?",
    ),
  );
const connectionLost = () =>
  new UnreachableError(t("The connection to the Tavrel server dropped.", "Spojení se serverem Tavrel se přerušilo."));
const unreadableResponse = () =>
  new UnreachableError(t("The computer's answer could not be opened.", "Odpověď počítače se nepodařilo otevřít."));
class ResponseTimeout extends UnreachableError {
  constructor() {
    super(t("The computer did not answer in time.", "Počítač neodpověděl včas."));
  }
}

const delay = (time: number) => new Promise((resolve) => setTimeout(resolve, time));
const bytesOf = (text: string) => new TextEncoder().encode(text);

function encode(bytes: Uint8Array): string {
  let text = "";
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text).replaceAll("+", "-").replaceAll("/", "_").replaceAll("=", "");
}

const decode = (text: string) =>
  Uint8Array.from(atob(text.replaceAll("-", "+").replaceAll("_", "/")), (letter) => letter.charCodeAt(0));

async function deriveSharedKey(computerKey: string, pairId: string) {
  const { privateKey, publicKey } = await subtle.generateKey(curve, true, ["deriveBits"]);
  const other = await subtle.importKey("raw", decode(computerKey), curve, false, []);
  const secret = await subtle.deriveBits({ name: "ECDH", public: other }, privateKey, 256);
  const material = await subtle.importKey("raw", secret, "HKDF", false, ["deriveKey"]);
  const algorithm = { name: "HKDF", hash: "SHA-256", salt: bytesOf(pairId), info: bytesOf("tavrel-relay-v1") };
  const key = await subtle.deriveKey(algorithm, material, { name: "AES-GCM", length: 256 }, false, [
    "encrypt",
    "decrypt",
  ]);
  return { key, pub: encode(new Uint8Array(await subtle.exportKey("raw", publicKey))) };
}

async function encrypt(key: CryptoKey, plain: Uint8Array<ArrayBuffer>): Promise<string> {
  const nonce = crypto.getRandomValues(new Uint8Array(12));
  const ciphertext = await subtle.encrypt({ name: "AES-GCM", iv: nonce, additionalData: bytesOf("p2c") }, key, plain);
  const sealed = new Uint8Array(12 + ciphertext.byteLength);
  sealed.set(nonce);
  sealed.set(new Uint8Array(ciphertext), 12);
  return encode(sealed);
}

async function decrypt(key: CryptoKey, text: string): Promise<string> {
  const sealed = decode(text);
  const algorithm = { name: "AES-GCM", iv: sealed.subarray(0, 12), additionalData: bytesOf("c2p") };
  return new TextDecoder().decode(await subtle.decrypt(algorithm, key, sealed.subarray(12)));
}

interface PendingRequest {
  method: ComputerRequest["method"];
  pieces: string[];
  resolve: (answer: ComputerResponse) => void;
  reject: (failure: unknown) => void;
  /** Fails the request if no further piece of the answer arrives in time. */
  timer?: ReturnType<typeof setTimeout>;
  restartTimer?: () => void;
}

interface Connection {
  socket: WebSocket;
  key: CryptoKey;
  waiting: Map<string, PendingRequest>;
  /** When the last piece of a large request was sent. On a slow connection, everything else waits behind it. */
  busyAt: number;
  /** When the last piece of a large answer arrived. Others wait behind it, too. */
  pieceAt: number;
  /** When the last message arrived. */
  receivedAt: number;
  end: () => void;
  /** Fails the requests that wait for an answer, or only those with this method. */
  failRequests: (failure: unknown, only?: ComputerRequest["method"]) => void;
  /** Makes the next request open a new connection. Answers that are still on their way can arrive on this one. */
  retire: () => void;
}

/**
 * Returns a function that sends requests through a relay. It keeps one connection open, and opens another for the next
 * request if that is lost.
 */
export function createRelaySender(pairId: string, computerKey: string) {
  let currentConnection: Promise<Connection> | undefined;
  let latest = 0;

  const connect = async (): Promise<Connection> => {
    const number = ++latest;
    const { key, pub } = await deriveSharedKey(computerKey, pairId);
    const base = location.href.slice(0, location.href.indexOf("/p/")).replace(/^http/, "ws");
    const socket = new WebSocket(`${base}/ws/phone?pair=${pairId}&t=${encodeURIComponent(computerKey)}`);
    const waiting: Connection["waiting"] = new Map();
    return new Promise((resolve, reject) => {
      const failRequests: Connection["failRequests"] = (failure, only) => {
        for (const [id, { method, reject, timer }] of waiting) {
          if (only && method !== only) continue;
          clearTimeout(timer);
          waiting.delete(id);
          reject(failure);
        }
      };
      const retire = () => {
        if (number === latest) currentConnection = undefined;
        if (waiting.size === 0) socket.close();
      };
      const end = (reason = connectionLost()) => {
        reject(reason);
        failRequests(reason);
        retire();
      };
      const connection: Connection = {
        socket,
        key,
        waiting,
        busyAt: 0,
        pieceAt: 0,
        receivedAt: 0,
        failRequests,
        end,
        retire,
      };
      const timer = setTimeout(() => end(computerOffline()), connectTimeout);
      socket.onclose = () => end();
      socket.onmessage = ({ data }) => {
        connection.receivedAt = Date.now();
        const message = JSON.parse(data);
        if (message.t === "pc" && !message.online) return end(computerOffline());
        if (message.t === "pc") {
          clearTimeout(timer);
          failRequests(connectionLost()); // the computer has reconnected and knows nothing of pending requests
          socket.send(JSON.stringify({ t: "hello", pub }));
          resolve(connection);
        }
        if (message.t === "limit")
          failRequests(
            t(
              "Too much data went through the Tavrel server. Try again in a while.",
              "Serverem Tavrel prošlo příliš mnoho dat. Zkuste to za chvíli znovu.",
            ),
          );
        if (message.t === "msg") void receive(connection, message.d);
      };
    });
  };

  const receive = async (connection: Connection, text: string) => {
    const { key, waiting } = connection;
    const [id = "", index, count] = text.split(":", 3);
    const request = waiting.get(id);
    if (!request) return;
    request.pieces[Number(index)] = text.split(":").slice(3).join(":");
    if (Number(count) > 1) connection.pieceAt = Date.now();
    if (Object.keys(request.pieces).length < Number(count)) return request.restartTimer?.();
    waiting.delete(id);
    clearTimeout(request.timer);
    try {
      const answer = JSON.parse(await decrypt(key, request.pieces.join("")));
      if (answer.id !== id) throw new Error("The relay gave the answer to something else");
      const { s = 502, ty = "application/octet-stream", b = "" } = answer;
      request.resolve({ status: s, type: ty, bytes: decode(b) });
    } catch {
      request.reject(unreadableResponse()); // the request may have been carried out, so another try needs the same request id
    }
  };

  /** Sends a request in pieces, so that others get in between. */
  const send = async (
    connection: Connection,
    id: string,
    sealed: string,
    timeout: number,
    onSent: ComputerRequest["onSent"],
  ) => {
    const { socket, waiting } = connection;
    const length = Math.max(minPieceLength, Math.ceil(sealed.length / maxPieces));
    const count = Math.ceil(sealed.length / length);
    const request = waiting.get(id)!;
    const restartTimer = (request.restartTimer = () => {
      clearTimeout(request.timer);
      if (!waiting.has(id)) return;
      const start = Date.now();
      request.timer = setTimeout(() => {
        const isBehind = Date.now() - connection.busyAt < busyTimeout || connection.pieceAt > start;
        if (count === 1 && isBehind) return restartTimer();
        if (!waiting.delete(id)) return;
        request.reject(new ResponseTimeout());
        connection.retire();
        // If nothing arrives now either, the connection is probably dead, and what the user does has to be sent again.
        // After a phone has slept, answers can arrive just after this. Pictures go on loading: on a slow connection,
        // one piece can take half a minute, and nothing else arrives meanwhile.
        const { receivedAt, busyAt } = connection;
        const silence = Date.now() - busyAt < uploadSilence ? uploadSilence : shortSilence;
        setTimeout(() => {
          if (connection.receivedAt !== receivedAt || connection.busyAt !== busyAt) return;
          connection.failRequests(connectionLost(), "POST");
          connection.retire();
        }, silence);
      }, timeout);
    });
    for (let index = 0; index < count; index++) {
      // The computer keeps incomplete requests. If this one was canceled, the remaining pieces are sent empty.
      const piece = waiting.has(id) ? sealed.slice(index * length, (index + 1) * length) : "";
      socket.send(JSON.stringify({ t: "msg", d: [id, index, count, piece].join(":") }));
      restartTimer();
      while (count > 1 && socket.bufferedAmount > 0 && waiting.has(id)) await delay(50);
      if (count > 1) connection.busyAt = Date.now();
      onSent?.((index + 1) / count);
    }
  };

  const ask = async (request: ComputerRequest, timeout?: number): Promise<ComputerResponse> => {
    if (!computerKey)
      throw t(
        "This phone is not paired yet. Scan the code on the computer again.",
        "Tento telefon ještě není spárovaný. Naskenujte znovu kód na počítači.",
      );
    let connection = await (currentConnection ??= connect());
    // After a phone has slept, its connection may be dead although the socket reports nothing.
    if (connection.waiting.size === 0 && Date.now() - connection.receivedAt > maxSilence) {
      connection.end();
      connection = await (currentConnection ??= connect());
    }
    const { method, path, headers, body } = request;
    const plain = new Uint8Array(await new Blob(body === undefined ? [] : [body]).arrayBuffer());
    const id = encode(crypto.getRandomValues(new Uint8Array(18)));
    const lowercaseHeaders = Object.fromEntries(
      Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]),
    );
    const envelope = { id, ts: Date.now(), m: method, p: path, h: lowercaseHeaders, b: encode(plain) };
    const sealed = await encrypt(connection.key, bytesOf(JSON.stringify(envelope)));
    if (connection.socket.readyState !== WebSocket.OPEN) throw connectionLost();
    return new Promise((resolve, reject) => {
      connection.waiting.set(id, { method, pieces: [], resolve, reject });
      request.signal?.addEventListener("abort", () => {
        connection.waiting.delete(id);
        reject(request.signal!.reason);
      });
      void send(connection, id, sealed, timeout ?? timeoutFor(plain.length), request.onSent);
    });
  };

  return async (request: ComputerRequest): Promise<ComputerResponse> => {
    if (request.method !== "GET") return ask(request);
    // The connection may be dead although the socket reports nothing. Requests that only read are repeated on another
    // one.
    return ask(request, readTimeout).catch((failure) => {
      if (!(failure instanceof ResponseTimeout)) throw failure;
      return ask(request, timeoutFor(0) - readTimeout);
    });
  };
}
