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
      };
    };
  }
}

/** A command that the back end refused. The message is its own sentence; `explain` puts it into the reader's words. */
export class Refusal extends Error {
  override name = "Refusal";
}

export const noAnswer = "Tavrel does not answer";

const shell = () => window.webkit?.messageHandlers?.tavrel;

/** True in the app's own window, false in an ordinary browser. */
export const inWindow = () => shell() !== undefined;

/** Closes the window, once what was typed a moment ago is on its way to the back end. */
export function closeWindow() {
  window.dispatchEvent(new Event("beforeunload"));
  window.webkit?.messageHandlers?.farewell?.postMessage(null);
}

/**
 * Tells whoever listens instead of looking. Browsers speak by themselves what is marked as `status` or `alert`; WebKitGTK
 * hands no such mark on, so the window says it. As there, nothing is said of what is behind the lock: `from` is where
 * the text stands, if that may be before it.
 */
export function speak(text: string, from?: Element) {
  const isHidden = from ? from.closest("[inert]") : document.querySelector("[inert]");
  if (!isHidden) window.webkit?.messageHandlers?.speak?.postMessage(text);
}

/** Longer texts would make the window stand still as messages; they go as streams, both ways. */
const longestMessage = 1 << 20;

async function stream(address: string, body?: string): Promise<string> {
  const response = await fetch(address, body === undefined ? {} : { method: "POST", body });
  const text = await response.text();
  if (!response.ok) throw new Error(text);
  return text;
}

async function sendToShell(handler: ShellHandler, command: string, args: object): Promise<unknown> {
  let text: string;
  try {
    const given = JSON.stringify(args);
    if (given.length > longestMessage) text = await stream(`ipc://localhost/call/${command}`, given);
    else text = await handler.postMessage({ command, args });
    if (text.startsWith("ipc:")) text = await stream(text);
  } catch (reason) {
    throw new Refusal(reason instanceof Error ? reason.message : String(reason));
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
    throw new Refusal(noAnswer);
  }
  if (typeof answer.error === "string") throw new Refusal(answer.error);
  return answer.result;
}

type Given<Name extends CommandName> = {} extends Arguments<Name> ? [args?: Arguments<Name>] : [args: Arguments<Name>];

export async function call<Name extends CommandName>(
  command: Name,
  ...[args = {} as Arguments<Name>]: Given<Name>
): Promise<Result<Name>> {
  const handler = shell();
  const answer = handler ? await sendToShell(handler, command, args) : await sendOverHttp(command, args);
  return answer as Result<Name>;
}
