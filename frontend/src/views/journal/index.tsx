import { ChevronLeft, ChevronRight } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace } from "../../bridge/workspace";
import { address, go } from "../../frame/place";
import type { ViewProps } from "../../frame/page";
import { Badge } from "../../parts/Badge";
import { IconButton } from "../../parts/Button";
import { TextArea } from "../../parts/Field";
import { Page, Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { useSavedText } from "../../parts/useSavedText";
import { counted, formatDate, formatDays, formatNumber, formatTime, t } from "../../texts";
import { Face } from "../chat/Face";
import { goOnWords } from "../work/runs";
import { useNames, useSchedules } from "../work/useAbout";
import { type DayEntry, type JournalItem, dateOf, dayOf, loadDay, loadDays, saveNote, weeksOf } from "./journal";
import css from "./journal.module.css";

const openDay = (day: string) => go("plan", "journal", day);
const inDays = (day: string, days: number) => {
  const date = dateOf(day);
  date.setDate(date.getDate() + days);
  return dayOf(date);
};
const steps: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 };

function Month({ chosen, days }: { chosen: string; days: DayEntry[] }) {
  const [month, show] = useState(() => dateOf(chosen));
  useEffect(() => show(dateOf(chosen)), [chosen]);
  const known = new Map(days.map((entry) => [entry.day, entry]));
  const most = Math.max(1, ...days.map(({ runs }) => runs));
  const turn = (by: number) => show(new Date(month.getFullYear(), month.getMonth() + by, 1));
  const today = dayOf(new Date());
  const isOpen = (day: string) => day <= today || known.has(day);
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
          onPress={() => turn(-1)}
        />
        <h2>{formatDate(month, { month: "long", year: "numeric" })}</h2>
        <IconButton size="small" icon={ChevronRight} label={t("Next month", "Další měsíc")} onPress={() => turn(1)} />
      </header>
      <table
        ref={table}
        onKeyDown={(event) => {
          const step = steps[event.key];
          if (!step) return;
          event.preventDefault();
          const day = inDays(chosen, step);
          if (isOpen(day)) openDay(day);
        }}
      >
        <thead>
          <tr>
            {/* Some languages have no short names: in Portuguese, the first day is "segunda". */}
            {formatDays("short").map((name) => (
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
                      disabled={!isOpen(day)}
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
                      <i style={{ opacity: runs ? 0.35 + (0.65 * runs) / most : 0 }} />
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
      <a href={item.conversationId ? address("chat", item.conversationId) : undefined}>
        <time>{formatTime(item.at)}</time>
        <Face agent={agent} size={28} />
        <span className={css.words}>
          <strong>
            {schedule || (item.title === goOnWords() && chat) || item.title || t("Untitled", "Bez názvu")}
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
  const [note, write] = useSavedText(stored, (text) => saveNote(day, text).then(onSaved));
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
function Shares({ names }: { names: { name: string; runs: number }[] }) {
  if (names.length < 2) return null;
  return <p>{names.map(({ name, runs }) => `${name} ${formatNumber(runs)}`).join(" · ")}</p>;
}

/** Reloads whenever a run has ended. */
function useReloaded(reload: () => Promise<void>) {
  const ended = useWorkspace(({ tasks }) => Object.values(tasks).filter(({ finishedAt }) => finishedAt).length);
  useEffect(() => void reload(), [ended]);
}

function Day({ day, onSaved }: { day: string; onSaved: () => void }) {
  const { value, problem, reload } = useAnswer(() => loadDay(day), [day]);
  const names = useNames();
  const scheduled = useSchedules();
  useReloaded(reload);
  if (problem !== undefined && !value) return <Problem problem={problem} />;
  if (value?.day !== day) return <Working label={t("Loading…", "Načítá se…")} />;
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
      <Shares names={agents} />
      <Shares names={projects} />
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
  const days = useAnswer(loadDays, []);
  useReloaded(days.reload);
  return (
    <Page title={t("Journal", "Deník")} lead={t("What got done, day by day.", "Co se udělalo, den po dni.")}>
      <div className={css.journal}>
        <Month chosen={chosen} days={days.value ?? []} />
        <Day day={chosen} onSaved={days.reload} />
      </div>
    </Page>
  );
}
