import { CalendarClock } from "lucide-react";
import { useState } from "react";
import { useWorkspace } from "../../bridge/workspace";
import { linkTo, navigate } from "../../frame/route";
import { Button, IconButton } from "../../components/Button";
import { Popover } from "../../components/Popover";
import { formatAgo, t } from "../../texts";
import { type Schedule, isSchedule, whenInWords } from "../schedules/schedules";
import css from "./chat.module.css";

/** Menu with the chats in which the agent's schedules report. */
export function ReportsMenu({ agentId }: { agentId?: string }) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const schedules: Schedule[] = useWorkspace(({ settings }) =>
    settings.filter(isSchedule).filter((schedule) => schedule.agentId === agentId && schedule.conversationId),
  );
  const label = t("Reports from its schedules", "Přehledy z jeho rozvrhů");
  if (schedules.length === 0) return null;
  return (
    <>
      <IconButton
        icon={CalendarClock}
        label={label}
        aria-expanded={anchor !== null}
        onPress={(event) => setAnchor(anchor ? null : event.currentTarget)}
      />
      {anchor && (
        <Popover formLabel={label} anchor={anchor} onClose={() => setAnchor(null)} placement="bottom-end">
          <ul role="list" className={css.reports}>
            {schedules.map((schedule) => (
              <li key={schedule.id}>
                <a href={linkTo("chat", schedule.conversationId!)} onClick={() => setAnchor(null)}>
                  <strong>{schedule.name}</strong>
                  <small>
                    {whenInWords(schedule)}
                    {schedule.lastFinishedAt ? ` · ${formatAgo(schedule.lastFinishedAt)}` : ""}
                  </small>
                </a>
              </li>
            ))}
          </ul>
        </Popover>
      )}
    </>
  );
}

/** Button that opens the report which an agent has announced in its answer. */
export function ReportButton({ chat }: { chat: string }) {
  return (
    <div className={css.buttons}>
      <Button size="small" icon={CalendarClock} onPress={() => navigate("chat", chat)}>
        {t("Open the report", "Otevřít přehled")}
      </Button>
    </div>
  );
}
