import { parseTimestamp } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { searchChats, useWorkspace } from "../../bridge/workspace";
import { linkTo, deferNavigation } from "../../frame/route";
import { Button } from "../../components/Button";
import { Card, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { formatAgo, t } from "../../texts";
import { filterChats } from "../chat/list";
import { selectForProject } from "../chat/selection";
import { displayTitle } from "../chat/names";
import { showAllLabel } from "./ShortList";
import css from "./projects.module.css";

const shown = 6;

/** The latest chats of the project, with a button that shows all. */
export function Chats({ project }: { project: string }) {
  const tasks = useWorkspace(({ tasks }) => Object.values(tasks));
  const { value, problem, reload } = useAsync(() => searchChats({ project, order: "used" }), [project, tasks.length]);
  if (problem !== undefined) return <Problem problem={problem} onRetry={reload} />;
  if (!value) return <BusyIndicator small label={t("Searching…", "Hledá se…")} />;
  const showAll = async () => {
    const continueTo = deferNavigation();
    await filterChats({ project });
    continueTo("chat");
  };
  return (
    <>
      {value.total === 0 ? (
        <p className={css.none}>{t("No chat yet.", "Zatím žádný chat.")}</p>
      ) : (
        <Card>
          {value.items.slice(0, shown).map((chat) => (
            <a key={chat.id} className={css.chat} href={linkTo("chat", chat.id)}>
              <span>
                {displayTitle(
                  chat,
                  tasks.find(({ conversationId }) => conversationId === chat.id),
                )}
              </span>
              <small>{formatAgo(chat.lastUsed ?? parseTimestamp(chat.timestamp))}</small>
            </a>
          ))}
        </Card>
      )}
      {value.total > shown && (
        <Button size="small" onPress={showAll}>
          {showAllLabel(value.total)}
        </Button>
      )}
      <Button size="small" onPress={() => selectForProject(project)}>
        {t("Add earlier chats", "Přidat dřívější chaty")}
      </Button>
    </>
  );
}
