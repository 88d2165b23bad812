import { Refusal, noAnswer } from "../../bridge/call";

/** No answer came: the computer sleeps or Tavrel is closed there, or the phone has no network. Told as it stands. */
export class Away extends Refusal {
  override name = "Away";
  readonly why = navigator.onLine ? "asleep" : "offline";
  /** `says` is a sentence for the person, where more is known than that nobody answers. */
  constructor(readonly says?: string) {
    super(says ?? noAnswer);
  }
}

export interface Request {
  method: "GET" | "POST";
  path: string;
  headers: Record<string, string>;
  body?: string | Blob;
  /** How long an answer may take once all has gone, in milliseconds. */
  time?: number;
  /** Ends it when it is no longer wanted. */
  signal?: AbortSignal;
  /** Hears how much of the body has gone, from 0 to 1. */
  onSent?: (part: number) => void;
}

export interface Answer {
  status: number;
  type: string;
  bytes: Uint8Array<ArrayBuffer>;
}

const patience = 12_000;

/** What stands in front of the computer answers like that when nobody is behind it. */
const isFromBetween = (status: number) => 502 <= status && status <= 504;

/** The plain way, to where the page came from. */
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
      request.timeout = Date.now() - start + time; // it counts from the start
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
