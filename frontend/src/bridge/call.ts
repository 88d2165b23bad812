import type { Arguments, CommandName, Result } from "./commands";

interface ShellHandler {
  postMessage(message: { command: string; args: object }): Promise<string>;
}

declare global {
  interface Window {
    webkit?: {
      messageHandlers?: {
        tavrel?: ShellHandler;
        farewell?: { postMessage(message: null): void };
        speak?: { postMessage(text: string): void };
        paste?: { postMessage(position: { x: number; y: number }): void };
      };
    };
  }
}

/**
 * Thrown if the back end rejects a command or doesn't answer. The message is meant for `explain()`, which words it for
 * the user.
 */
export class BackendError extends Error {
  override name = "BackendError";
}

export const noAnswer = "Tavrel does not answer";

const shell = () => window.webkit?.messageHandlers?.tavrel;

/** Whether the page runs in the app's own window and not in a browser. */
export const isInAppWindow = () => shell() !== undefined;

/** Closes the window after sending unsaved input to the back end. */
export function closeWindow() {
  window.dispatchEvent(new Event("beforeunload"));
  window.webkit?.messageHandlers?.farewell?.postMessage(null);
}

/**
 * Makes screen readers announce a text in the app's window. Browsers announce elements with the role `status` or
 * `alert` by themselves, but WebKitGTK doesn't pass these roles on. As in browsers, text behind the lock screen is not
 * announced. Pass the element that contains the text as `from` if it can be in front of the lock screen.
 */
export function announceInWindow(text: string, from?: Element) {
  const isHidden = from ? from.closest("[inert]") : document.querySelector("[inert]");
  if (!isHidden) window.webkit?.messageHandlers?.speak?.postMessage(text);
}

/**
 * Maximum length of a message in characters. Longer texts are streamed in both directions, since as messages they would
 * freeze the window.
 */
const maxMessageLength = 1 << 20;

async function stream(url: string, body?: string): Promise<string> {
  const response = await fetch(url, body === undefined ? {} : { method: "POST", body });
  const text = await response.text();
  if (!response.ok) throw new Error(text);
  return text;
}

async function sendToShell(handler: ShellHandler, command: string, args: object): Promise<unknown> {
  let text: string;
  try {
    const body = JSON.stringify(args);
    if (body.length > maxMessageLength) text = await stream(`ipc://localhost/call/${command}`, body);
    else text = await handler.postMessage({ command, args });
    if (text.startsWith("ipc:")) text = await stream(text);
  } catch (reason) {
    throw new BackendError(reason instanceof Error ? reason.message : String(reason));
  }
  return JSON.parse(text);
}

async function sendOverHttp(command: string, args: object): Promise<unknown> {
  let answer: { result?: unknown; error?: string };
  try {
    const response = await fetch("/bridge/call", {
      method: "POST",
      headers: { "Content-Type": "application/json" },
      body: JSON.stringify({ command, args }),
    });
    answer = await response.json();
  } catch {
    throw new BackendError(noAnswer);
  }
  if (typeof answer.error === "string") throw new BackendError(answer.error);
  return answer.result;
}

type CallArguments<Name extends CommandName> =
  {} extends Arguments<Name> ? [args?: Arguments<Name>] : [args: Arguments<Name>];

export async function call<Name extends CommandName>(
  command: Name,
  ...[args = {} as Arguments<Name>]: CallArguments<Name>
): Promise<Result<Name>> {
  const handler = shell();
  const answer = handler ? await sendToShell(handler, command, args) : await sendOverHttp(command, args);
  return answer as Result<Name>;
}
