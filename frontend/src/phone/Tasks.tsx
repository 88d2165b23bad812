import { Check } from "lucide-react";
import { useState } from "react";
import { Badge } from "../components/Badge";
import { Button } from "../components/Button";
import { TextField } from "../components/Field";
import { Problem } from "../components/Page";
import { RowPlaceholder } from "../components/Row";
import { report } from "../components/Toast";
import { formatDate, formatDay, t, useMinuteTick } from "../texts";
import { readTask, today } from "../texts/days";
import { keepKeyboard } from "./OutboxMessages";
import { Sheet } from "./Sheet";
import { Composer } from "./Composer";
import { send } from "./outbox";
import css from "./phone.module.css";
import { type Todo, saveTodo, useHome } from "./api/home";
import { type TodayEvent, scheduledToday, failedToday } from "./today";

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

function TodoForm({ todo, onClose }: { todo: Todo; onClose: () => void }) {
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

function TodayEvents({ title, all }: { title: string; all: TodayEvent[] }) {
  if (all.length === 0) return null;
  return (
    <section>
      <h2>{title}</h2>
      <ul role="list">
        {all.map(({ id, at, title, detail }) => (
          <li key={id} className={css.event}>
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
  useMinuteTick();
  const home = useHome(({ home }) => home);
  const [open, setOpen] = useState<Todo>();
  const todos = [...(home?.todos ?? [])].sort(byDay);
  const groups = [
    { name: undefined, todos: todos.filter(({ ownerId }) => ownerId === "user") },
    { name: t("Agents' tasks", "Dělají agenti"), todos: todos.filter(({ ownerId }) => ownerId !== "user") },
  ];
  return (
    <>
      <div className={css.scroll} onMouseDown={keepKeyboard}>
        <div className={css.atBottom}>
          <h1>{t("Tasks", "Úkoly")}</h1>
          {!home && Array.from({ length: 4 }, (_, index) => <RowPlaceholder key={index} />)}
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
              <TodayEvents title={t("Posts that failed today", "Dnes neodeslané příspěvky")} all={failedToday(home)} />
              <TodayEvents title={t("Starts by itself today", "Dnes se spustí samo")} all={scheduledToday(home)} />
            </>
          )}
        </div>
      </div>
      <Composer
        place="task"
        to={t("Tasks", "Úkoly")}
        label={t("What needs to be done?", "Co je potřeba udělat?")}
        onSend={(written) => send(written, readTask(written.text))}
      />
      {open && <TodoForm todo={open} onClose={() => setOpen(undefined)} />}
    </>
  );
}
