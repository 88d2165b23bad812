import { call } from "../../bridge/call";
import type { Setting } from "../../bridge/records";
import { refreshWorkspace } from "../../bridge/workspace";

declare module "../../bridge/commands" {
  interface Results {
    connection_action: unknown;
  }
}

/** The account, agent and project for which a repository is connected. */
export interface Scope {
  accountId: string;
  agentId: string;
  projectId: string;
}

/** Preview of a connection. `digest` identifies everything that the user has seen of it. */
export interface ConnectionPreview extends Scope {
  repository: string;
  private: boolean | null;
  githubIdentity: { login: string };
  digest: string;
}

export interface Connection extends Setting, Scope {
  repository: string;
  private: boolean | null;
  enabled: boolean;
  status: "connected" | "disconnected" | "needs-authorization";
}

export type Operation = "repository" | "issues" | "file";

/** Data that was read from a repository. `content` is everything that an agent gets of it. */
export interface RepositoryData extends Setting {
  connectionId: string;
  digest: string;
  enabled: boolean;
  data: { operation: Operation; path: string; content: string; fetchedAt: number };
}

interface Actions {
  repositories: string[];
  "preview-connect": ConnectionPreview;
  connect: Connection;
  check: Connection;
  disconnect: Connection;
  "preview-data": RepositoryData;
  "apply-data": RepositoryData;
  "disable-data": RepositoryData;
}

export const connectionAction = async <Action extends keyof Actions>(action: Action, payload: object) =>
  (await call("connection_action", { action, payload })) as Actions[Action];

/** Like connectionAction(), for actions that change records. */
export async function changeConnection(action: keyof Actions, payload: object): Promise<void> {
  await connectionAction(action, payload);
  await refreshWorkspace();
}

export const connectionsIn = (settings: Setting[]) =>
  settings.filter(({ kind, enabled }) => kind === "service-connection" && enabled === true) as Connection[];

export const approvedIn = (settings: Setting[], connection: Connection) =>
  settings.filter(
    ({ kind, enabled, connectionId }) =>
      kind === "connection-snapshot" && enabled === true && connectionId === connection.id,
  ) as RepositoryData[];
