import { MessageCircle } from "lucide-react";
import type { Board } from "../../bridge/boards";
import { changeKept } from "../../bridge/interfaceState";
import { go } from "../../frame/place";
import { Button, IconButton } from "../../parts/Button";
import { t } from "../../texts";
import { useNarrowWindow } from "../../frame/modes";

/** The board's name in the request is what lets an agent use it. */
function ask({ name, agentIds, projectIds }: Board) {
  const beginning = t("Add to my board “{0}”: ", "Přidej na mou nástěnku „{0}“: ", name);
  changeKept("chatDrafts", (drafts) => {
    const written = typeof drafts?.new === "string" ? drafts.new.trimEnd() : "";
    const text = written && written !== beginning.trimEnd() ? `${written}\n\n${beginning}` : beginning;
    return { ...drafts, new: text };
  });
  go("chat", "new", agentIds[0] ?? "", projectIds[0] ?? "");
}

export function AskAgent({ board }: { board: Board }) {
  const label = t("Ask an agent", "Požádat agenta");
  const press = () => ask(board);
  if (useNarrowWindow()) return <IconButton icon={MessageCircle} label={label} onPress={press} />;
  return (
    <Button icon={MessageCircle} onPress={press}>
      {label}
    </Button>
  );
}
