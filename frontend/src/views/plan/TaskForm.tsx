import { Play, Trash2 } from "lucide-react";
import { useState } from "react";
import { useUnsaved } from "../../bridge/drafts";
import { joinProject } from "../../bridge/membership";
import { type Todo, type TodoChange, saveTodo } from "../../bridge/todos";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../parts/Button";
import { Choices } from "../../parts/Choice";
import { Dialog } from "../../parts/Dialog";
import { TextArea, TextField } from "../../parts/Field";
import { Joining } from "../../parts/Joining";
import { Select } from "../../parts/Menu";
import { Problem } from "../../parts/Page";
import { giveUp } from "../../parts/giveUp";
import { projectOption } from "../../parts/options";
import { formatMoment, t } from "../../texts";
import { nextDays, typedDay, withDay } from "../../texts/days";
import { givingInWords, letStart } from "./giving";
import { useOwners } from "./owners";
import css from "./plan.module.css";

type Written = Pick<Todo, "title" | "note" | "result">;

interface Props {
  todo: Todo;
  onOpen: () => void;
  onClose: () => void;
  onRemove: () => Promise<void>;
}

/** Form with all details of a task. */
export function TaskForm({ todo, onOpen, onClose, onRemove }: Props) {
  const owners = useOwners();
  const { projects, agents } = useWorkspace(({ projects, agents }) => ({ projects, agents }));
  const place = `tasks/${todo.id}`;
  // Only texts can be restored later. Restored choices would look like the current state of the task.
  const { changes: written, change: write, forget } = useUnsaved<Written>(place, todo);
  const [chosen, setChosen] = useState<TodoChange>({});
  const changes: TodoChange = { ...chosen, ...written };
  const [problem, setProblem] = useState<unknown>();
  const draft = { ...todo, ...changes };
  const change = (more: TodoChange) => setChosen((current) => ({ ...current, ...more }));
  const leave = () => {
    forget();
    onClose();
  };
  const agent = agents.find(({ id }) => id === draft.owner);
  const store = async () => {
    // Only what was changed here, since an agent may have finished the task meanwhile.
    const saved = await saveTodo({ ...changes, id: todo.id });
    if (changes.owner || changes.projectId) await joinProject(saved.owner, saved.projectId);
    return saved;
  };
  const save = async () => {
    try {
      await store();
      leave();
    } catch (failure) {
      setProblem(failure);
    }
  };
  const start = async () => {
    try {
      const saved = await store();
      forget();
      await letStart(saved, agent!);
    } catch (failure) {
      setProblem(failure);
    }
  };
  const by = (id: string) =>
    id === "user" ? t("you", "vy") : (agents.find((agent) => agent.id === id)?.name ?? t("an agent", "agent"));
  return (
    <Dialog
      title={t("Task", "Úkol")}
      onClose={() => (giveUp(place, onOpen), onClose())}
      onSubmit={save}
      footer={
        <>
          <Button tone="quiet" icon={Trash2} onPress={() => onRemove().then(leave)}>
            {t("Remove", "Odebrat")}
          </Button>
          <Button onPress={leave}>{t("Cancel", "Zrušit")}</Button>
          <Button type="submit" tone="main" disabled={!draft.title.trim()}>
            {t("Save", "Uložit")}
          </Button>
        </>
      }
    >
      {problem !== undefined && <Problem problem={problem} />}
      <TextField
        label={t("What needs to be done?", "Co je potřeba udělat?")}
        value={draft.title}
        maxLength={200}
        onChange={(title) => write({ title })}
      />
      <Choices
        label={t("Status", "Stav")}
        value={draft.status}
        onChange={(status) => change({ status })}
        options={[
          { value: "open", label: t("To do", "K vyřízení") },
          { value: "doing", label: t("In progress", "Pracuje se") },
          { value: "done", label: t("Done", "Hotovo") },
        ]}
      />
      <div className={css.choices}>
        <Select
          showLabel
          label={t("Due", "Termín")}
          value={draft.due}
          options={withDay(nextDays(t("No day", "Bez termínu")), draft.due)}
          typed={typedDay}
          onChange={(due) => change({ due })}
        />
        <Select
          showLabel
          label={t("Who will do it", "Kdo to udělá")}
          value={draft.owner}
          options={owners}
          onChange={(owner) => change({ owner })}
        />
        {projects.length > 0 && (
          <Select
            showLabel
            label={t("Project", "Projekt")}
            value={draft.projectId}
            options={[{ value: "", label: t("None", "Žádný") }, ...projects.map(projectOption)]}
            onChange={(projectId) => change({ projectId })}
          />
        )}
      </div>
      {(changes.owner || changes.projectId) && (
        <Joining agent={agent} projectId={draft.projectId} className={css.facts} />
      )}
      {agent && draft.status !== "done" && (
        <p className={css.giving}>
          <span>{givingInWords()}</span>
          <Button size="small" icon={Play} disabled={!draft.title.trim()} onPress={start}>
            {t("Let {0} start", "Ať {0} začne", agent.name)}
          </Button>
        </p>
      )}
      <TextArea
        label={t("Note", "Poznámka")}
        value={draft.note}
        maxLength={4000}
        onChange={(note) => write({ note })}
      />
      {(draft.status === "done" || draft.result) && (
        <TextArea
          rows={2}
          label={t("Outcome", "Výsledek")}
          value={draft.result}
          maxLength={2000}
          onChange={(result) => write({ result })}
        />
      )}
      <p className={css.facts}>
        {t("Added by {0}, {1}", "Zápis: {0}, {1}", by(todo.createdBy), formatMoment(todo.createdAt))}
        {todo.updatedAt !== todo.createdAt &&
          ` · ${t("changed by {0}, {1}", "změna: {0}, {1}", by(todo.updatedBy), formatMoment(todo.updatedAt))}`}
      </p>
    </Dialog>
  );
}
