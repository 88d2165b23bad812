import { methodOf } from "../../bridge/methods";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { neverAsksWith } from "../../parts/asking";
import { Status } from "../../parts/Status";
import css from "./chat.module.css";

/** The agent's page promises to ask. Whoever chooses an account for one chat may not know that it can't. */
export function AskingHint({ agent, chosen }: { agent: Agent; chosen: string | undefined }) {
  const account = useWorkspace(({ accounts }) => accounts.find(({ id }) => id === chosen));
  if (agent.permission !== "ask" || agent.accountId === chosen) return null;
  if (!account || methodOf(account).decides !== "program") return null;
  return <Status className={css.hint}>{neverAsksWith([account])}</Status>;
}
