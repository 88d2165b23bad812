import { Search } from "lucide-react";
import { lookedFor } from "../../bridge/lookedFor";
import { useStore } from "../../bridge/store";
import type { ViewProps } from "../../frame/page";
import { type Action, useActions } from "../../frame/action";
import { atMost } from "../../frame/modes";
import { go } from "../../frame/place";
import { SplitPanes } from "../../parts/SplitPanes";
import { t } from "../../texts";
import { useBeside } from "../browser/browser";
import { Chat } from "./Chat";
import { ChatList } from "./ChatList";
import { NewChat } from "./New";

/** A chat with a page beside it needs the room of the list. */
const useMediumWindow = atMost(1700);

const actions: Action[] = [
  {
    id: "search-chats",
    label: () => t("Search chats", "Hledat v chatech"),
    icon: Search,
    shortcut: "Mod+Shift+F",
    run: () => {
      if (!document.querySelector("[data-search-chats]")?.checkVisibility()) go("chat");
      requestAnimationFrame(() => document.querySelector<HTMLElement>("[data-search-chats]")?.focus());
    },
  },
];

/** `#/chat/ID` is a chat, `#/chat/new/AGENT/PROJECT` the beginning of one. */
export default function ChatPage({ rest: [id, agentId, projectId] }: ViewProps) {
  useActions(actions);
  const hasPage = useBeside();
  const lacksRoom = useMediumWindow();
  const turn = useStore(lookedFor, ({ turn }) => turn); // also the open chat may be found once more
  return (
    <SplitPanes
      id="chats"
      only={hasPage && lacksRoom ? "main" : undefined}
      label={t("Width of the list", "Šířka seznamu")}
      narrow={id ? "main" : "side"}
      side={<ChatList chosen={id} />}
    >
      {id && id !== "new" ? (
        <Chat key={`${id} ${turn}`} id={id} />
      ) : (
        <NewChat key={`${agentId} ${projectId}`} agentId={agentId} projectId={projectId} />
      )}
    </SplitPanes>
  );
}
