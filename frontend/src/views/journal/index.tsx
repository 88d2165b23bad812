import { ChevronLeft, ChevronRight } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace } from "../../bridge/workspace";
import { linkTo, navigate } from "../../frame/route";
import type { ViewProps } from "../../frame/page";
import { Badge } from "../../components/Badge";
import { IconButton } from "../../components/Button";
import { TextArea } from "../../components/Field";
import { Page, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { useAutosavedText } from "../../components/useAutosavedText";
import { counted, formatDate, weekdayNames, formatNumber, formatTime, t } from "../../texts";
import { Face } from "../chat/Face";
import { continuePrompt } from "../work/runs";
import { useChatTitles, useScheduleNames } from "../work/useRunTitle";
import { type DayEntry, type JournalItem, dateOf, dayOf, loadDay, loadDays, saveNote, weeksOf } from "./journal";
import css from "./journal.module.css";

const openDay = (day: string) => navigate("plan", "journal", day);
const addDays = (day: string, days: number) => {
  const date = dateOf(day);
  date.setDate(date.getDate() + days);
  return dayOf(date);
};
const steps: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };

function Month({ chosen, days }: { chosen: string; days: DayEntry[] }) {
  const [month, setMonth] = useState(() => dateOf(chosen));
  useEffect(() => setMonth(dateOf(chosen)), [chosen]);
  const known = new Map(days.map((entry) => [entry.day, entry]));
  const maxRuns = Math.max(1, ...days.map(({ runs }) => runs));
  const changeMonth = (by: number) => setMonth(new Date(month.getFullYear(), month.getMonth() + by, 1));
  const today = dayOf(new Date());
  const canOpen = (day: string) => day <= today || known.has(day);
  const table = useRef<HTMLTableElement>(null);
  // The focus follows the chosen day if the user moves by keyboard.
  useEffect(() => {
    if (table.current?.contains(document.activeElement))
      table.current.querySelector<HTMLElement>("[aria-current]")?.focus();
  }, [chosen, month]);
  return (
    <section className={css.month} aria-label={formatDate(month, { month: "long", year: "numeric" })}>
      <header>
        <IconButton
          size="small"
          icon={ChevronLeft}
          label={t("Previous month", "Předchozí měsíc")}
          onPress={() => changeMonth(-1)}
        />
        <h2>{formatDate(month, { month: "long", year: "numeric" })}</h2>
        <IconButton
          size="small"
          icon={ChevronRight}
          label={t("Next month", "Další měsíc")}
          onPress={() => changeMonth(1)}
        />
      </header>
      <table
        ref={table}
        onKeyDown={(event) => {
          const step = steps[event.key];
          if (!step) return;
          event.preventDefault();
          const day = addDays(chosen, step);
          if (canOpen(day)) openDay(day);
        }}
      >
        <thead>
          <tr>
            {/* Some languages have no short names: in Portuguese, the first day is "segunda". */}
            {weekdayNames("short").map((name) => (
              <th key={name}>{name.replace(".", "").slice(0, 3)}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {weeksOf(month).map((week, index) => (
            <tr key={index}>
              {week.map((day, place) => {
                if (!day) return <td key={place} />;
                const { runs = 0, note = false } = known.get(day) ?? {};
                return (
                  <td key={place}>
                    <button
                      type="button"
                      aria-current={day === chosen ? "date" : undefined}
                      data-today={day === today || undefined}
                      tabIndex={day === chosen ? 0 : -1}
                      disabled={!canOpen(day)}
                      aria-label={[
                        formatDate(dateOf(day), { dateStyle: "full" }),
                        runs > 0 && counted(runs, ["{0} task", "{0} tasks"], ["{0} úkol", "{0} úkoly", "{0} úkolů"]),
                        note && t("with a note", "s poznámkou"),
                      ]
                        .filter(Boolean)
                        .join(", ")}
                      onClick={() => openDay(day)}
                    >
                      {Number(day.slice(8))}
                      <i style={{ opacity: runs ? 0.35 + (0.65 * runs) / maxRuns : 0 }} />
                      {note && <b />}
                    </button>
                  </td>
                );
              })}
            </tr>
          ))}
        </tbody>
      </table>
    </section>
  );
}

function Item({ item, chat, schedule }: { item: JournalItem; chat?: string; schedule?: string }) {
  const agent = useWorkspace(({ agents }) => agents.find(({ id }) => id === item.agentId));
  return (
    <li>
      <a href={item.conversationId ? linkTo("chat", item.conversationId) : undefined}>
        <time>{formatTime(item.at)}</time>
        <Face agent={agent} size={28} />
        <span className={css.text}>
          <strong>
            {schedule || (item.title === continuePrompt() && chat) || item.title || t("Untitled", "Bez názvu")}
          </strong>
          <small>{[item.agent, item.project].filter(Boolean).join(" · ")}</small>
        </span>
        {item.status === "failed" && <Badge tone="bad">{t("Failed", "Nepovedlo se")}</Badge>}
      </a>
    </li>
  );
}

/** The user's own note on a day. */
function Note({ day, stored, onSaved }: { day: string; stored: string; onSaved: () => void }) {
  const [note, write] = useAutosavedText(stored, (text) => saveNote(day, text).then(onSaved));
  return (
    <TextArea
      label={t("Your note", "Vaše poznámka")}
      placeholder={t("What mattered today?", "Co bylo dnes důležité?")}
      maxLength={20_000}
      value={note}
      onChange={write}
    />
  );
}

/** Number of runs by agent or by project. Omitted for a single one, since the list shows the same. */
function RunCounts({ names }: { names: { name: string; runs: number }[] }) {
  if (names.length < 2) return null;
  return <p>{names.map(({ name, runs }) => `${name} ${formatNumber(runs)}`).join(" · ")}</p>;
}

/** Reloads whenever a run has ended. */
function useReloadAfterRun(reload: () => Promise<void>) {
  const ended = useWorkspace(({ tasks }) => Object.values(tasks).filter(({ finishedAt }) => finishedAt).length);
  useEffect(() => void reload(), [ended]);
}

function Day({ day, onSaved }: { day: string; onSaved: () => void }) {
  const { value, problem, reload } = useAsync(() => loadDay(day), [day]);
  const names = useChatTitles();
  const scheduled = useScheduleNames();
  useReloadAfterRun(reload);
  if (problem !== undefined && !value) return <Problem problem={problem} />;
  if (value?.day !== day) return <BusyIndicator label={t("Loading…", "Načítá se…")} />;
  const { done, failed, agents, projects, plans, items, note } = value;
  return (
    <section className={css.day}>
      <header>
        <h2>{formatDate(dateOf(day), { weekday: "long", day: "numeric", month: "long" })}</h2>
        <p>
          {items.length === 0
            ? t("No agent finished anything on this day.", "Ten den žádný agent nic nedokončil.")
            : [
                counted(
                  done,
                  ["{0} task done", "{0} tasks done"],
                  ["{0} úkol hotov", "{0} úkoly hotovy", "{0} úkolů hotovo"],
                ),
                failed > 0 && t("{0} failed", "nepovedlo se: {0}", failed),
              ]
                .filter(Boolean)
                .join(" · ")}
        </p>
      </header>
      <Note key={day} day={day} stored={note} onSaved={onSaved} />
      {plans.length > 0 && (
        <p>{t("Plans that made progress: {0}", "Plány, které se posunuly: {0}", plans.join(", "))}</p>
      )}
      <RunCounts names={agents} />
      <RunCounts names={projects} />
      <ul role="list" className={css.items}>
        {items.map((item, index) => (
          <Item
            key={index}
            item={item}
            chat={names?.get(item.conversationId ?? "")}
            schedule={scheduled(item.scheduleId)}
          />
        ))}
      </ul>
    </section>
  );
}

export default function Journal({ rest: [day] }: ViewProps) {
  const chosen = day && /^\d{4}-\d\d-\d\d$/.test(day) ? day : dayOf(new Date());
  const days = useAsync(loadDays, []);
  useReloadAfterRun(days.reload);
  return (
    <Page title={t("Journal", "Deník")} lead={t("What got done, day by day.", "Co se udělalo, den po dni.")}>
      <div className={css.journal}>
        <Month chosen={chosen} days={days.value ?? []} />
        <Day day={chosen} onSaved={days.reload} />
      </div>
    </Page>
  );
}
