import { BackendError, noAnswer } from "../../bridge/call";

/** Thrown if no answer comes: the computer sleeps, Tavrel is closed there, or the phone has no network. */
export class UnreachableError extends BackendError {
  override name = "UnreachableError";
  readonly reason = navigator.onLine ? "asleep" : "offline";
  /** `userMessage`: a message for the user, shown as it is, if more is known than that nothing answers. */
  constructor(readonly userMessage?: string) {
    super(userMessage ?? noAnswer);
  }
}

export interface ComputerRequest {
  method: "GET" | "POST";
  path: string;
  headers: Record<string, string>;
  body?: string | Blob;
  /** Maximum time for the answer once the request is sent, in milliseconds. */
  timeout?: number;
  /** Cancels the request. */
  signal?: AbortSignal;
  /** Called with the part of the body that was sent, from 0 to 1. */
  onSent?: (part: number) => void;
}

export interface ComputerResponse {
  status: number;
  type: string;
  bytes: Uint8Array<ArrayBuffer>;
}

const defaultTimeout = 12_000;

/** Whether a proxy has answered because nothing behind it does. */
const isProxyError = (status: number) => 502 <= status && status <= 504;

/** Sends a request directly to the server of the page. */
export const sendDirectly = ({
  method,
  path,
  headers,
  body,
  timeout = defaultTimeout,
  signal,
  onSent,
}: ComputerRequest): Promise<ComputerResponse> =>
  new Promise((resolve, reject) => {
    const request = new XMLHttpRequest();
    signal?.addEventListener("abort", () => {
      reject(signal.reason);
      request.abort();
    });
    const rejectUnreachable = () => reject(new UnreachableError());
    request.open(method, path);
    for (const [name, value] of Object.entries(headers)) request.setRequestHeader(name, value);
    request.responseType = "arraybuffer";
    request.timeout = timeout;
    const start = Date.now();
    request.upload.onprogress = ({ loaded, total }) => {
      request.timeout = Date.now() - start + timeout; // counted from the start of the request
      onSent?.(loaded / total);
    };
    request.onerror = request.ontimeout = request.onabort = rejectUnreachable;
    request.onload = () => {
      if (isProxyError(request.status)) return rejectUnreachable();
      resolve({
        status: request.status,
        type: request.getResponseHeader("Content-Type") ?? "",
        bytes: new Uint8Array(request.response),
      });
    };
    request.send(body);
  });
