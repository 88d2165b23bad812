import { methodOf } from "../../bridge/methods";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { noApprovalHint } from "../../components/rights";
import { Status } from "../../components/Status";
import css from "./chat.module.css";

/** Warns that the account chosen for this chat can't ask for permission, although the agent is set to ask. */
export function PermissionHint({ agent, chosen }: { agent: Agent; chosen: string | undefined }) {
  const account = useWorkspace(({ accounts }) => accounts.find(({ id }) => id === chosen));
  if (agent.permission !== "ask" || agent.accountId === chosen) return null;
  if (!account || methodOf(account).decides !== "program") return null;
  return <Status className={css.hint}>{noApprovalHint([account])}</Status>;
}
