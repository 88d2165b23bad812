import { Refusal, call } from "./call";
import type { Channel, ServiceAccount } from "./channels";
import { refreshWorkspace } from "./workspace";

/** Accounts of other services: signing in, and the folders of those that hold photos. */

const act = <Answer>(action: string, payload: object) =>
  call("promotion_account_action", { action, payload }) as Promise<Answer>;

async function change<Answer>(action: string, payload: object): Promise<Answer> {
  const answer = await act<Answer>(action, payload);
  await refreshWorkspace();
  return answer;
}

/** "saved" in place of the secret keeps the stored one. */
export const saveAccount = (
  account: Pick<ServiceAccount, "service" | "name" | "clientId" | "projectId"> &
    Partial<Pick<ServiceAccount, "id" | "rootId" | "driveId">> & { clientSecret: string },
) => change<ServiceAccount>("save", account);

/** Its folder is chosen anew then. */
export const saveWithoutFolder = (
  { id, service, name, clientId, projectId, hasClientSecret }: ServiceAccount,
  driveId?: string,
) => saveAccount({ id, service, name, clientId, projectId, clientSecret: hasClientSecret ? "saved" : "", driveId });

/** What signing in to each service allows, in the back end's words. */
export const serviceCatalog = () => act<{ services: { id: string; scope: string }[] }>("catalog", {});

/** Asks the service who has signed in. */
export const checkAccount = (id: string) => change<ServiceAccount>("check", { id });
/** Its folder is not offered any more; the keys wait for the next time. */
export async function disconnectFolder(account: ServiceAccount) {
  await act("disconnect", { id: account.id });
  await saveWithoutFolder(account);
}
export const disconnectAccount = (id: string) => change<ServiceAccount>("disconnect", { id });
/** Makes the channel that posts through an account, or has it take the account as it is now. */
export const createChannel = (id: string, privacy?: string) => change<Channel>("createChannel", { id, privacy });

interface SignIn {
  id: string;
  status: "waiting" | "connected" | "cancelled" | "failed";
  error?: string;
}

const pause = 700;

/** Opens the browser and waits for the person's yes there. False when they have changed their mind. */
async function signIn(payload: { id: string } | { channel: Partial<Channel> }, stop: AbortSignal): Promise<boolean> {
  let session = await act<SignIn>("connect", payload);
  const { id } = session;
  while (session.status === "waiting") {
    if (stop.aborted) session = await act<SignIn>("cancel", { id });
    else {
      await new Promise((go) => setTimeout(go, pause));
      session = await act<SignIn>("session", { id });
    }
  }
  await refreshWorkspace();
  if (session.status === "failed") throw new Refusal(session.error ?? "Authorization session expired");
  return session.status === "connected";
}

export const signInToAccount = (id: string, stop: AbortSignal) => signIn({ id }, stop);
/** The channel is saved once the person has signed in. */
export const signInToChannel = (channel: Partial<Channel>, stop: AbortSignal) => signIn({ channel }, stop);

export interface CloudItem {
  id: string;
  name: string;
  folder: boolean;
  bytes: number;
}
export interface CloudPage {
  folder: string;
  items: CloudItem[];
  /** Photos of iPhones (HEIC), which are not among the items. */
  phonePhotos?: number;
  cursor: string | null;
}

/** All folders of the account, from its top, for whoever chooses one. */
export const browseFolders = (id: string, folder?: string, cursor?: string) =>
  act<CloudPage>("browseFiles", { id, folder, cursor });
/** What is in the chosen one. */
export const listFolder = (id: string, folder?: string, cursor?: string) =>
  act<CloudPage>("listFiles", { id, folder, cursor });
export const chooseFolder = (id: string, folder: string) => change<ServiceAccount>("selectFolder", { id, folder });
export const importFromFolder = (id: string, fileId: string) => act<unknown>("importFile", { id, fileId });
