import { Refusal, noAnswer } from "../../bridge/call";

/** Thrown if no answer comes: the computer sleeps, Tavrel is closed there, or the phone has no network. */
export class Away extends Refusal {
  override name = "Away";
  readonly why = navigator.onLine ? "asleep" : "offline";
  /** `says`: a message for the user, shown as it is, if more is known than that nothing answers. */
  constructor(readonly says?: string) {
    super(says ?? noAnswer);
  }
}

export interface Request {
  method: "GET" | "POST";
  path: string;
  headers: Record<string, string>;
  body?: string | Blob;
  /** Maximum time for the answer once the request is sent, in milliseconds. */
  time?: number;
  /** Cancels the request. */
  signal?: AbortSignal;
  /** Called with the part of the body that was sent, from 0 to 1. */
  onSent?: (part: number) => void;
}

export interface Answer {
  status: number;
  type: string;
  bytes: Uint8Array<ArrayBuffer>;
}

const patience = 12_000;

/** Whether a proxy has answered because nothing behind it does. */
const isFromBetween = (status: number) => 502 <= status && status <= 504;

/** Sends a request directly to the server of the page. */
export const straight = ({ method, path, headers, body, time = patience, signal, onSent }: Request): Promise<Answer> =>
  new Promise((take, fail) => {
    const request = new XMLHttpRequest();
    signal?.addEventListener("abort", () => {
      fail(signal.reason);
      request.abort();
    });
    const away = () => fail(new Away());
    request.open(method, path);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    request.responseType = "arraybuffer";
    request.timeout = time;
    const start = Date.now();
    request.upload.onprogress = ({ loaded, total }) => {
      request.timeout = Date.now() - start + time; // counted from the start of the request
      onSent?.(loaded / total);
    };
    request.onerror = request.ontimeout = request.onabort = away;
    request.onload = () => {
      if (isFromBetween(request.status)) return away();
      take({
        status: request.status,
        type: request.getResponseHeader("Content-Type") ?? "",
        bytes: new Uint8Array(request.response),
      });
    };
    request.send(body);
  });
