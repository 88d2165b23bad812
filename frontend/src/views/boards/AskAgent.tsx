import { MessageCircle } from "lucide-react";
import { useAgentsByLastUse } from "../../bridge/agentOrder";
import type { Board } from "../../bridge/boards";
import { useWorkspace } from "../../bridge/workspace";
import { useNarrowWindow } from "../../frame/modes";
import { prepareMessage } from "../../frame/newMessage";
import { Button, IconButton } from "../../components/Button";
import { t } from "../../texts";
import { selectRightsData, answerOnlyAccounts } from "../agents/rights";

/** Starts a message to an agent. It contains the board's name, which lets the agent use the board. */
export function AskAgent({ board: { name, agentIds, projectIds } }: { board: Board }) {
  const rightsData = useWorkspace(selectRightsData);
  const agents = useAgentsByLastUse();
  const suitable = agents.filter((agent) => answerOnlyAccounts(agent, rightsData).length === 0);
  const isNarrow = useNarrowWindow();
  if (agents.length > 0 && suitable.length === 0) return null;
  const label = t("Ask an agent", "Požádat agenta");
  const press = () =>
    prepareMessage(
      t("Add to my board “{0}”: ", "Přidej na mou nástěnku „{0}“: ", name),
      (suitable.find(({ id }) => id === agentIds[0]) ?? suitable[0])?.id,
      projectIds[0],
    );
  if (isNarrow) return <IconButton icon={MessageCircle} label={label} onPress={press} />;
  return (
    <Button icon={MessageCircle} onPress={press}>
      {label}
    </Button>
  );
}
