import { useCallback, useEffect, useRef, useState } from "react";
import { BackendError } from "../../bridge/call";
import { useDraftOptions } from "../../bridge/drafts";
import { listen } from "../../bridge/events";
import type { Agent } from "../../bridge/records";
import { isOver } from "../../bridge/runs";
import { createStore, useStore } from "../../bridge/store";
import { workspace } from "../../bridge/workspace";
import { deferNavigation } from "../../frame/route";
import type { ModelRoute } from "../accounts/models";
import { type Routes, type Scope, type TeamRequest, canJoin, previewTeam, routesOf, startTeam } from "./team";

export interface TeamTarget {
  /** The agent of the chat, which leads the team. */
  lead: Agent;
  projectId: string;
  /** Id of the chat that gets the answer, undefined until it exists. */
  chat?: string;
  /** Creates the chat if it doesn't exist, and returns its id. */
  open: () => Promise<string>;
  onStart?: (chat: string, continueTo: ReturnType<typeof deferNavigation>) => unknown;
}

const scopeChanged = "Team scope changed; preview it again before confirming";
const noMembers: string[] = [];

/** Members that were selected for another try, and the chat in which they work. */
const retry = createStore<{ chat?: string; members: string[] }>({ members: [] });
export const selectMembersForRetry = (chat: string, members: string[]) => retry.set({ chat, members });

const rightsOf = ({ lead, workers, workFolder, attachments }: Scope) =>
  JSON.stringify([
    workFolder,
    attachments,
    [lead, ...workers].map(({ agent, account, model, permission, access, backups }) => [
      agent.id,
      account.id,
      model,
      permission,
      access,
      backups,
    ]),
  ]);

/** Returns the state of a message to a team: its members, and the preview that the user has to confirm first. */
export function useTeam(target: TeamTarget | undefined, draft: string) {
  const [{ chosen }, updateOptions] = useDraftOptions<{ chosen?: string[] }>(draft, "team", {});
  const choose = (chosen?: string[]) => updateOptions({ chosen });
  const [routes, setRoutes] = useState<Routes>({});
  const [request, setRequest] = useState<TeamRequest>();
  const [scope, setScope] = useState<Scope>();
  const [changed, setChanged] = useState(false);
  const shown = useRef<Scope>(undefined);
  shown.current = scope;
  const on = chosen !== undefined && target !== undefined;

  const close = useCallback(() => (setRequest(undefined), setScope(undefined), setChanged(false)), []);
  const loadPreview = useCallback(async (next: TeamRequest, again: boolean) => {
    const now = await previewTeam(next);
    setChanged((before) => again && (before || !shown.current || rightsOf(shown.current) !== rightsOf(now)));
    setRequest(next);
    setScope(now);
  }, []);

  const retryRequest = useStore(retry, (all) => all);
  const chat = target?.chat;
  useEffect(() => {
    if (!chat || retryRequest.chat !== chat) return;
    retry.set({ members: [] });
    close();
    choose(retryRequest.members);
  }, [retryRequest, chat, close]);

  // A run that ends meanwhile leaves a note that the team would get, too, so the preview is updated.
  useEffect(() => {
    if (!request) return;
    return listen("quarn:task-progress", ({ status }) => {
      if (status && isOver({ status } as Parameters<typeof isOver>[0])) loadPreview(request, true).catch(close);
    });
  }, [request, loadPreview, close]);

  const members = chosen ?? noMembers;
  return {
    on,
    members,
    scope,
    changed,
    toggle: () => (close(), choose(on ? undefined : (target?.lead.juniors ?? []))),
    choose: (ids: string[]) => (close(), choose(ids)),
    routes,
    setRoute: (agent: string, { accountId = "", model = "" }: ModelRoute) => (
      close(),
      setRoutes(({ [agent]: before, ...all }) => (accountId ? { ...all, [agent]: { accountId, model } } : all))
    ),
    close,
    /** Shows what the team may do, for the user to confirm. */
    preview: async (objective: string, attachments: string[]) => {
      const { agents, accounts } = workspace.get();
      const { lead, projectId, chat = "" } = target!;
      // The agent's usual team can include agents that can't join now, and the user can't deselect these.
      const workers = agents.filter((agent) => members.includes(agent.id) && canJoin(agent, lead, accounts));
      const known = Object.entries(routesOf(lead, workers, accounts, routes)).filter(([, route]) => route);
      await loadPreview(
        {
          objective,
          attachments,
          projectId,
          leadAgentId: lead.id,
          workerAgentIds: workers.map(({ id }) => id),
          conversationId: chat,
          routes: Object.fromEntries(known) as Routes,
        },
        false,
      );
    },
    start: async () => {
      const continueTo = deferNavigation();
      let chat: string;
      try {
        chat = await target!.open();
        await startTeam({ ...request!, conversationId: chat }, scope!.digest);
        target!.onStart?.(chat, continueTo);
      } catch (problem) {
        if (!(problem instanceof BackendError) || problem.message !== scopeChanged) throw problem;
        await loadPreview(request!, true);
        setChanged(true);
        return undefined;
      }
      close();
      choose(undefined);
      return chat;
    },
  };
}

export type Team = ReturnType<typeof useTeam>;
