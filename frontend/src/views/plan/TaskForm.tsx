import { Play, Trash2 } from "lucide-react";
import { useState } from "react";
import { useUnsaved } from "../../bridge/drafts";
import { joinProject } from "../../bridge/membership";
import { type Todo, type TodoChange, saveTodo } from "../../bridge/todos";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { RadioGroup } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { TextArea, TextField } from "../../components/Field";
import { ProjectJoinNotice } from "../../components/ProjectJoinNotice";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { discardUnsaved } from "../../components/discardUnsaved";
import { projectOption } from "../../components/options";
import { formatDateTime, t } from "../../texts";
import { dayOptions, parseDayOptions, includeDayOption } from "../../texts/days";
import { agentTasksInWords, startTask } from "./startTask";
import { useOwners } from "./owners";
import css from "./plan.module.css";

type TaskTexts = Pick<Todo, "title" | "note" | "result">;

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
  const draftKey = `tasks/${todo.id}`;
  // Only texts can be restored later. Restored choices would look like the current state of the task.
  const { changes: textChanges, change: changeText, discard } = useUnsaved<TaskTexts>(draftKey, todo);
  const [chosen, setChosen] = useState<TodoChange>({});
  const changes: TodoChange = { ...chosen, ...textChanges };
  const [problem, setProblem] = useState<unknown>();
  const draft = { ...todo, ...changes };
  const change = (more: TodoChange) => setChosen((current) => ({ ...current, ...more }));
  const close = () => {
    discard();
    onClose();
  };
  const agent = agents.find(({ id }) => id === draft.owner);
  const saveChanges = async () => {
    // Only what was changed here, since an agent may have finished the task meanwhile.
    const saved = await saveTodo({ ...changes, id: todo.id });
    if (changes.owner || changes.projectId) await joinProject(saved.owner, saved.projectId);
    return saved;
  };
  const save = async () => {
    try {
      await saveChanges();
      close();
    } catch (failure) {
      setProblem(failure);
    }
  };
  const start = async () => {
    try {
      const saved = await saveChanges();
      discard();
      await startTask(saved, agent!);
    } catch (failure) {
      setProblem(failure);
    }
  };
  const nameOf = (id: string) =>
    id === "user" ? t("you", "vy") : (agents.find((agent) => agent.id === id)?.name ?? t("an agent", "agent"));
  return (
    <Dialog
      title={t("Task", "Úkol")}
      onClose={() => (discardUnsaved(draftKey, onOpen), onClose())}
      onSubmit={save}
      footer={
        <>
          <Button tone="quiet" icon={Trash2} onPress={() => onRemove().then(close)}>
            {t("Remove", "Odebrat")}
          </Button>
          <Button onPress={close}>{t("Cancel", "Zrušit")}</Button>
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
        onChange={(title) => changeText({ title })}
      />
      <RadioGroup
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
          options={includeDayOption(dayOptions(t("No day", "Bez termínu")), draft.due)}
          createOptions={parseDayOptions}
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
        <ProjectJoinNotice agent={agent} projectId={draft.projectId} className={css.facts} />
      )}
      {agent && draft.status !== "done" && (
        <p className={css.startTask}>
          <span>{agentTasksInWords()}</span>
          <Button size="small" icon={Play} disabled={!draft.title.trim()} onPress={start}>
            {t("Let {0} start", "Ať {0} začne", agent.name)}
          </Button>
        </p>
      )}
      <TextArea
        label={t("Note", "Poznámka")}
        value={draft.note}
        maxLength={4000}
        onChange={(note) => changeText({ note })}
      />
      {(draft.status === "done" || draft.result) && (
        <TextArea
          rows={2}
          label={t("Outcome", "Výsledek")}
          value={draft.result}
          maxLength={2000}
          onChange={(result) => changeText({ result })}
        />
      )}
      <p className={css.facts}>
        {t("Added by {0}, {1}", "Zápis: {0}, {1}", nameOf(todo.createdBy), formatDateTime(todo.createdAt))}
        {todo.updatedAt !== todo.createdAt &&
          ` · ${t("changed by {0}, {1}", "změna: {0}, {1}", nameOf(todo.updatedBy), formatDateTime(todo.updatedAt))}`}
      </p>
    </Dialog>
  );
}
