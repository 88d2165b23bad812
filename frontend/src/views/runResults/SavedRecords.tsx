import { BookMarked, ListTodo, Map } from "lucide-react";
import type { Task } from "../../bridge/records";
import { linkTo } from "../../frame/route";
import { counted, t } from "../../texts/index";
import css from "./runResults.module.css";

/** Lasting results of a run besides its answer: tasks, plans and notes. */
export function SavedRecords({ task }: { task: Task }) {
  const { todosUpdated: todos = [], plansUpdated: plans = [], savedNotes: notes = [] } = task;
  if (todos.length + plans.length + notes.length === 0) return null;
  return (
    <ul role="list" className={css.savedRecords}>
      {todos.length > 0 && (
        <li>
          <ListTodo aria-hidden />
          <a href={linkTo("plan", "tasks")}>{t("On the task list", "Na seznamu úkolů")}</a>
          <span>{todos.join(" · ")}</span>
        </li>
      )}
      {plans.length > 0 && (
        <li>
          <Map aria-hidden />
          <a href={linkTo("plan", "plans", task.agentId)}>{t("Plan written", "Plán zapsán")}</a>
          <span>{plans.join(" · ")}</span>
        </li>
      )}
      {notes.length > 0 && (
        <li>
          <BookMarked aria-hidden />
          <details>
            <summary>
              {counted(
                notes.length,
                ["Remembered {0} thing", "Remembered {0} things"],
                ["Zapamatována {0} věc", "Zapamatovány {0} věci", "Zapamatováno {0} věcí"],
              )}
            </summary>
            {notes.map((note, index) => (
              <p key={index}>{note}</p>
            ))}
          </details>
        </li>
      )}
    </ul>
  );
}
