import { Search } from "lucide-react";
import { searchHit } from "../../bridge/searchHit";
import { useStore } from "../../bridge/store";
import type { ViewProps } from "../../frame/page";
import { type Action, useActions } from "../../frame/action";
import { createMaxWidthHook } from "../../frame/modes";
import { navigate } from "../../frame/route";
import { SplitPanes } from "../../components/SplitPanes";
import { t } from "../../texts";
import { useIsBrowserShown } from "../browser/browser";
import { Chat } from "./Chat";
import { ChatList } from "./ChatList";
import { NewChat } from "./NewChat";

/** Whether the window is too narrow for the list of chats if a page is open beside the chat. */
const useMediumWindow = createMaxWidthHook(1700);

const actions: Action[] = [
  {
    id: "search-chats",
    label: () => t("Search chats", "Hledat v chatech"),
    icon: Search,
    shortcut: "Mod+Shift+F",
    run: () => {
      if (!document.querySelector("[data-search-chats]")?.checkVisibility()) navigate("chat");
      requestAnimationFrame(() => document.querySelector<HTMLElement>("[data-search-chats]")?.focus());
    },
  },
];

/** `#/chat/ID` shows a chat, `#/chat/new/AGENT/PROJECT` starts one. */
export default function ChatPage({ rest: [id, agentId, projectId] }: ViewProps) {
  useActions(actions);
  const hasPage = useIsBrowserShown();
  const lacksRoom = useMediumWindow();
  const searchCount = useStore(searchHit, ({ count }) => count); // changes when a search leads to the open chat again
  return (
    <SplitPanes
      id="chats"
      only={hasPage && lacksRoom ? "main" : undefined}
      label={t("Width of the list", "Šířka seznamu")}
      narrow={id ? "main" : "side"}
      side={<ChatList chosen={id} />}
    >
      {id && id !== "new" ? (
        <Chat key={`${id} ${searchCount}`} id={id} />
      ) : (
        <NewChat key={`${agentId} ${projectId}`} agentId={agentId} projectId={projectId} />
      )}
    </SplitPanes>
  );
}
