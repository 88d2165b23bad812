import { secondsOf } from "../../bridge/records";
import { useAnswer } from "../../bridge/useAnswer";
import { searchChats, useWorkspace } from "../../bridge/workspace";
import { address, wayOn } from "../../frame/place";
import { Button } from "../../parts/Button";
import { Card, Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { formatAgo, t } from "../../texts";
import { filterChats } from "../chat/list";
import { chooseFor } from "../chat/marking";
import { titleOf } from "../chat/names";
import { allOf } from "./Some";
import css from "./projects.module.css";

const shown = 6;

/** The latest chats of the project, with a button that shows all. */
export function Chats({ project }: { project: string }) {
  const tasks = useWorkspace(({ tasks }) => Object.values(tasks));
  const { value, problem, reload } = useAnswer(() => searchChats({ project, order: "used" }), [project, tasks.length]);
  if (problem !== undefined) return <Problem problem={problem} onRetry={reload} />;
  if (!value) return <Working small label={t("Searching…", "Hledá se…")} />;
  const showAll = async () => {
    const goOn = wayOn();
    await filterChats({ project });
    goOn("chat");
  };
  return (
    <>
      {value.total === 0 ? (
        <p className={css.none}>{t("No chat yet.", "Zatím žádný chat.")}</p>
      ) : (
        <Card>
          {value.items.slice(0, shown).map((chat) => (
            <a key={chat.id} className={css.chat} href={address("chat", chat.id)}>
              <span>
                {titleOf(
                  chat,
                  tasks.find(({ conversationId }) => conversationId === chat.id),
                )}
              </span>
              <small>{formatAgo(chat.lastUsed ?? secondsOf(chat.timestamp))}</small>
            </a>
          ))}
        </Card>
      )}
      {value.total > shown && (
        <Button size="small" onPress={showAll}>
          {allOf(value.total)}
        </Button>
      )}
      <Button size="small" onPress={() => chooseFor(project)}>
        {t("Add earlier chats", "Přidat dřívější chaty")}
      </Button>
    </>
  );
}
