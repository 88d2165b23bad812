import { Check } from "lucide-react";
import { useState } from "react";
import { Badge } from "../parts/Badge";
import { Button } from "../parts/Button";
import { TextField } from "../parts/Field";
import { Problem } from "../parts/Page";
import { RowPlace } from "../parts/Row";
import { report } from "../parts/Toast";
import { formatDate, formatDay, t, useMinute } from "../texts";
import { readTask, today } from "../texts/days";
import { intervalInWords } from "../texts/intervals";
import { explain } from "../texts/problems";
import { Sheet } from "./Sheet";
import { Writing } from "./Writing";
import css from "./phone.module.css";
import { type Home, type Schedule, type Todo, agentOf, saveTodo, useHome } from "./talk/home";

const byDay = (left: Todo, right: Todo) =>
  Number(left.status === "done") - Number(right.status === "done") || (left.due || "9").localeCompare(right.due || "9");

function Line({ todo, onOpen }: { todo: Todo; onOpen: () => void }) {
  const { id, title, due, status, note, project, owner, ownerId } = todo;
  const isDone = status === "done";
  const detail = ownerId === "user" ? note || project : [owner, project].filter(Boolean).join(" · ");
  return (
    <li className={css.todo} data-done={isDone || undefined}>
      <button
        type="button"
        role="checkbox"
        aria-checked={isDone}
        aria-label={title}
        onClick={() => saveTodo({ id, status: isDone ? "open" : "done" }).catch(report)}
      >
        <span>{isDone && <Check aria-hidden />}</span>
      </button>
      <button type="button" onClick={onOpen}>
        <strong>{title}</strong>
        {detail && !isDone && <small>{detail}</small>}
      </button>
      {due && !isDone && <Badge tone={due < today() ? "bad" : "plain"}>{formatDay(due)}</Badge>}
    </li>
  );
}

function Change({ todo, onClose }: { todo: Todo; onClose: () => void }) {
  const [title, setTitle] = useState(todo.title);
  const [due, setDue] = useState(todo.due ?? "");
  const [problem, setProblem] = useState<unknown>();
  const save = async () => {
    setProblem(undefined);
    await saveTodo({ id: todo.id, title, due }).then(onClose, setProblem);
  };
  return (
    <Sheet title={t("Change the task", "Upravit úkol")} onClose={onClose}>
      {problem !== undefined && <Problem problem={problem} />}
      {todo.note && <p className={css.brief}>{todo.note}</p>}
      {todo.result && <p className={css.brief}>{todo.result}</p>}
      <TextField label={t("Task", "Úkol")} value={title} maxLength={260} onChange={setTitle} />
      <TextField label={t("Due", "Termín")} type="date" value={due} onChange={setDue} />
      <Button tone="main" size="large" disabled={!title.trim()} onPress={save}>
        {t("Save", "Uložit")}
      </Button>
    </Sheet>
  );
}

interface Coming {
  id: string;
  at?: Date;
  title: string;
  detail?: string;
}

/** "07:30" today; a watched page may have no time. */
function momentOf(time: string): Date | undefined {
  const [hours, minutes] = time.split(":").map(Number);
  return minutes === undefined ? undefined : new Date(new Date().setHours(hours!, minutes, 0, 0));
}

const isToday = (at: number) => new Date(at * 1000).toDateString() === new Date().toDateString();

/** "Every 30 minutes until 23:00" */
function often({ everyMinutes, until }: Schedule): string {
  const words = t("{0} until {1}", "{0} do {1}", intervalInWords(everyMinutes ?? 60), until ?? "");
  return words.charAt(0).toUpperCase() + words.slice(1);
}

function startsOf(schedule: Schedule, agent: string | undefined): Coming[] {
  const { id, name, times, watch, until } = schedule;
  if (!watch) return times.map((time) => ({ id: id + time, at: momentOf(time), title: name, detail: agent }));
  const end = momentOf(until ?? "");
  if (end && end <= new Date()) return [];
  return [{ id, title: name, detail: [often(schedule), agent].filter(Boolean).join(" · ") }];
}

/** What starts or goes out today without anybody pressing anything. */
function comingToday(home: Home): Coming[] {
  const starts = home.today.schedules
    .filter(({ paused }) => !paused)
    .flatMap((schedule) => startsOf(schedule, agentOf(home, schedule.agentId)?.name));
  const posts = home.promotion.scheduled
    .filter(({ at }) => isToday(at))
    .map(({ id, at, text, channel }) => ({ id, at: new Date(at * 1000), title: text, detail: channel ?? undefined }));
  return [...starts, ...posts].sort((left, right) => Number(left.at ?? 0) - Number(right.at ?? 0));
}

const failedToday = (home: Home): Coming[] =>
  home.promotion.done
    .filter(({ status, sentAt, at }) => status === "failed" && isToday(sentAt ?? at))
    .map(({ id, at, text, channel, error }) => ({
      id,
      at: new Date(at * 1000),
      title: text,
      detail: [channel, error && explain(error)].filter(Boolean).join(" · "),
    }));

function Happenings({ title, all }: { title: string; all: Coming[] }) {
  if (all.length === 0) return null;
  return (
    <section>
      <h2>{title}</h2>
      <ul role="list">
        {all.map(({ id, at, title, detail }) => (
          <li key={id} className={css.coming}>
            <time>{at && formatDate(at, { timeStyle: "short" })}</time>
            <span>
              <strong>{title}</strong>
              {detail && <small>{detail}</small>}
            </span>
          </li>
        ))}
      </ul>
    </section>
  );
}

export function Tasks() {
  useMinute();
  const home = useHome(({ home }) => home);
  const [open, setOpen] = useState<Todo>();
  const todos = [...(home?.todos ?? [])].sort(byDay);
  const groups = [
    { name: undefined, todos: todos.filter(({ ownerId }) => ownerId === "user") },
    { name: t("Agents do", "Dělají agenti"), todos: todos.filter(({ ownerId }) => ownerId !== "user") },
  ];
  const add = (text: string, _: string[], request: string) => saveTodo(readTask(text), request);
  return (
    <>
      <div className={css.scroll}>
        <div className={css.low}>
          <h1>{t("Tasks", "Úkoly")}</h1>
          {!home && Array.from({ length: 4 }, (_, index) => <RowPlace key={index} />)}
          {home && todos.length === 0 && (
            <p className={css.brief}>
              {t(
                "Nothing for you to do. Write down whatever comes to mind.",
                "Nemáte žádné úkoly. Zapište, co vás napadne.",
              )}
            </p>
          )}
          {groups.map(
            ({ name, todos }) =>
              todos.length > 0 && (
                <section key={name ?? ""}>
                  {name && <h2>{name}</h2>}
                  <ul role="list">
                    {todos.map((todo) => (
                      <Line key={todo.id} todo={todo} onOpen={() => setOpen(todo)} />
                    ))}
                  </ul>
                </section>
              ),
          )}
          {home && (
            <>
              <Happenings title={t("Posts that failed today", "Dnes neodeslané příspěvky")} all={failedToday(home)} />
              <Happenings title={t("Starts by itself today", "Dnes se spustí samo")} all={comingToday(home)} />
            </>
          )}
        </div>
      </div>
      <Writing
        place="task"
        to={t("Tasks", "Úkoly")}
        label={t("What needs to be done?", "Co je potřeba udělat?")}
        onSend={add}
        hasCome={(text) => todos.some(({ title }) => title === readTask(text).title)}
      />
      {open && <Change todo={open} onClose={() => setOpen(undefined)} />}
    </>
  );
}
