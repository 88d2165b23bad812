import { useCallback, useEffect, useRef, useState } from "react";
import { Refusal } from "../../bridge/call";
import { useChosen } from "../../bridge/drafts";
import { listen } from "../../bridge/events";
import type { Agent } from "../../bridge/records";
import { isOver } from "../../bridge/runs";
import { createStore, useStore } from "../../bridge/store";
import { workspace } from "../../bridge/workspace";
import { wayOn } from "../../frame/place";
import type { Route } from "../accounts/models";
import { type Routes, type Scope, type Wish, canJoin, previewTeam, routesOf, startTeam } from "./team";

export interface Place {
  /** The agent of the chat, which leads the team. */
  lead: Agent;
  projectId: string;
  /** Id of the chat that gets the answer, undefined until it exists. */
  chat?: string;
  /** Creates the chat if it doesn't exist, and returns its id. */
  open: () => Promise<string>;
  onStart?: (chat: string, goOn: ReturnType<typeof wayOn>) => unknown;
}

const scopeChanged = "Team scope changed; preview it again before confirming";
const nobody: string[] = [];

/** Members that were selected for another try, and the chat in which they work. */
const again = createStore<{ chat?: string; members: string[] }>({ members: [] });
export const chooseAgain = (chat: string, members: string[]) => again.set({ chat, members });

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
export function useTeam(place: Place | undefined, draft: string) {
  const [{ chosen }, keep] = useChosen<{ chosen?: string[] }>(draft, "team", {});
  const choose = (chosen?: string[]) => keep({ chosen });
  const [routes, setRoutes] = useState<Routes>({});
  const [wish, setWish] = useState<Wish>();
  const [scope, setScope] = useState<Scope>();
  const [changed, setChanged] = useState(false);
  const shown = useRef<Scope>(undefined);
  shown.current = scope;
  const on = chosen !== undefined && place !== undefined;

  const close = useCallback(() => (setWish(undefined), setScope(undefined), setChanged(false)), []);
  const look = useCallback(async (next: Wish, again: boolean) => {
    const now = await previewTeam(next);
    setChanged((before) => again && (before || !shown.current || rightsOf(shown.current) !== rightsOf(now)));
    setWish(next);
    setScope(now);
  }, []);

  const wanted = useStore(again, (all) => all);
  const chat = place?.chat;
  useEffect(() => {
    if (!chat || wanted.chat !== chat) return;
    again.set({ members: [] });
    close();
    choose(wanted.members);
  }, [wanted, chat, close]);

  // A run that ends meanwhile leaves a note that the team would get, too, so the preview is updated.
  useEffect(() => {
    if (!wish) return;
    return listen("quarn:task-progress", ({ status }) => {
      if (status && isOver({ status } as Parameters<typeof isOver>[0])) look(wish, true).catch(close);
    });
  }, [wish, look, close]);

  const members = chosen ?? nobody;
  return {
    on,
    members,
    scope,
    changed,
    toggle: () => (close(), choose(on ? undefined : (place?.lead.juniors ?? []))),
    choose: (ids: string[]) => (close(), choose(ids)),
    routes,
    route: (agent: string, { accountId = "", model = "" }: Route) => (
      close(),
      setRoutes(({ [agent]: before, ...all }) => (accountId ? { ...all, [agent]: { accountId, model } } : all))
    ),
    close,
    /** Shows what the team may do, for the user to confirm. */
    ask: async (objective: string, attachments: string[]) => {
      const { agents, accounts } = workspace.get();
      const { lead, projectId, chat = "" } = place!;
      // The agent's usual team can include agents that can't join now, and the user can't deselect these.
      const workers = agents.filter((agent) => members.includes(agent.id) && canJoin(agent, lead, accounts));
      const known = Object.entries(routesOf(lead, workers, accounts, routes)).filter(([, route]) => route);
      await look(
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
      const goOn = wayOn();
      let chat: string;
      try {
        chat = await place!.open();
        await startTeam({ ...wish!, conversationId: chat }, scope!.digest);
        place!.onStart?.(chat, goOn);
      } catch (problem) {
        if (!(problem instanceof Refusal) || problem.message !== scopeChanged) throw problem;
        await look(wish!, true);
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
