import { MessageCircle } from "lucide-react";
import { useAgentsInOrder } from "../../bridge/agentOrder";
import type { Board } from "../../bridge/boards";
import { useNarrowWindow } from "../../frame/modes";
import { beginMessage } from "../../frame/newMessage";
import { Button, IconButton } from "../../parts/Button";
import { t } from "../../texts";

/** The board's name in the request is what lets an agent use it. */
export function AskAgent({ board: { name, agentIds, projectIds } }: { board: Board }) {
  const [latest] = useAgentsInOrder();
  const label = t("Ask an agent", "Požádat agenta");
  const press = () =>
    beginMessage(
      t("Add to my board “{0}”: ", "Přidej na mou nástěnku „{0}“: ", name),
      agentIds[0] ?? latest?.id,
      projectIds[0],
    );
  if (useNarrowWindow()) return <IconButton icon={MessageCircle} label={label} onPress={press} />;
  return (
    <Button icon={MessageCircle} onPress={press}>
      {label}
    </Button>
  );
}
