import { BackendError, call } from "./call";
import type { Channel, ServiceAccount } from "./channels";
import { refreshWorkspace } from "./workspace";

/** Accounts at other services: the sign-in, and the folders of services that store photos. */

const accountAction = <Answer>(action: string, payload: object) =>
  call("promotion_account_action", { action, payload }) as Promise<Answer>;

async function change<Answer>(action: string, payload: object): Promise<Answer> {
  const answer = await accountAction<Answer>(action, payload);
  await refreshWorkspace();
  return answer;
}

/** Saves an account. The secret "saved" keeps the stored one. */
export const saveAccount = (
  account: Pick<ServiceAccount, "service" | "name" | "clientId" | "projectId"> &
    Partial<Pick<ServiceAccount, "id" | "rootId" | "driveId">> & { clientSecret: string },
) => change<ServiceAccount>("save", account);

/** Saves an account without its folder, so that the user has to choose one again. */
export const saveWithoutFolder = (
  { id, service, name, clientId, projectId, hasClientSecret }: ServiceAccount,
  driveId?: string,
) => saveAccount({ id, service, name, clientId, projectId, clientSecret: hasClientSecret ? "saved" : "", driveId });

/** Returns what a sign-in to each service permits, in the back end's words. */
export const serviceCatalog = () => accountAction<{ services: { id: string; scope: string }[] }>("catalog", {});

/** Asks the service who has signed in. */
export const checkAccount = (id: string) => change<ServiceAccount>("check", { id });
/** Signs out and removes the folder from the account. The app's keys are kept for the next sign-in. */
export async function disconnectFolder(account: ServiceAccount) {
  await accountAction("disconnect", { id: account.id });
  await saveWithoutFolder(account);
}
export const disconnectAccount = (id: string) => change<ServiceAccount>("disconnect", { id });
/** Creates the channel that posts through an account, or updates it to the account's current revision. */
export const createChannel = (id: string, privacy?: string) => change<Channel>("createChannel", { id, privacy });

interface SignIn {
  id: string;
  status: "waiting" | "connected" | "cancelled" | "failed";
  error?: string;
}

const pollInterval = 700;

/** Opens the browser for a sign-in and waits for its end. Returns false if it was canceled. */
async function signIn(payload: { id: string } | { channel: Partial<Channel> }, stop: AbortSignal): Promise<boolean> {
  let session = await accountAction<SignIn>("connect", payload);
  const { id } = session;
  while (session.status === "waiting") {
    if (stop.aborted) session = await accountAction<SignIn>("cancel", { id });
    else {
      await new Promise((resolve) => setTimeout(resolve, pollInterval));
      session = await accountAction<SignIn>("session", { id });
    }
  }
  await refreshWorkspace();
  if (session.status === "failed") throw new BackendError(session.error ?? "Authorization session expired");
  return session.status === "connected";
}

export const signInToAccount = (id: string, stop: AbortSignal) => signIn({ id }, stop);
/** Like signInToAccount(), but for a channel that is saved only after the sign-in. */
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
  /** Number of photos from iPhones (HEIC), which are not among the items. */
  phonePhotos?: number;
  cursor: string | null;
}

/** Lists a folder of the account, by default the top one. For choosing a folder. */
export const browseFolders = (id: string, folder?: string, cursor?: string) =>
  accountAction<CloudPage>("browseFiles", { id, folder, cursor });
/** Lists the chosen folder, or one inside it. */
export const listFolder = (id: string, folder?: string, cursor?: string) =>
  accountAction<CloudPage>("listFiles", { id, folder, cursor });
export const chooseFolder = (id: string, folder: string) => change<ServiceAccount>("selectFolder", { id, folder });
export const importFromFolder = (id: string, fileId: string) => accountAction<unknown>("importFile", { id, fileId });
