import { Check, Play, Plus } from "lucide-react";
import { type KeyboardEvent, useMemo, useRef, useState } from "react";
import { useDraft } from "../../bridge/drafts";
import { isOver } from "../../bridge/runs";
import { type Todo, clearDoneTodos, deleteTodo, saveTodo, useTodos } from "../../bridge/todos";
import { useWorkspace, workspace } from "../../bridge/workspace";
import { Badge } from "../../components/Badge";
import { Button } from "../../components/Button";
import { RadioGroup } from "../../components/Choice";
import { TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { Row } from "../../components/Row";
import { notify, report } from "../../components/Toast";
import { announce } from "../../components/Announcer";
import { VirtualList } from "../../components/VirtualList";
import { moveFocusTo } from "../../components/focus";
import { useAttempt } from "../../components/useAttempt";
import { formatDay, t, useMinuteTick } from "../../texts";
import { dayOptions, readTask, today, parseDayOptions, includeDayOption } from "../../texts/days";
import { Face } from "../chat/Face";
import { TaskForm } from "./TaskForm";
import { agentTasksInWords, startTask } from "./startTask";
import { useOwners } from "./owners";
import css from "./plan.module.css";

type Group = "mine" | "agents" | "done";

const groupOf = ({ status, owner }: Todo): Group => (status === "done" ? "done" : owner === "user" ? "mine" : "agents");

const byDay = (left: Todo, right: Todo) => (left.due || "9").localeCompare(right.due || "9");
const compareDone = (left: Todo, right: Todo) => (right.doneAt ?? 0) - (left.doneAt ?? 0);

/** Restores a deleted task. A new task can't refer to a deleted agent or project, so these are cleared. */
const restore = (todo: Todo) => {
  const { agents, projects } = workspace.get();
  const isOwned = todo.owner === "user" || agents.some(({ id }) => id === todo.owner);
  const hasProject = projects.some(({ id }) => id === todo.projectId);
  return saveTodo({ ...todo, owner: isOwned ? todo.owner : "", projectId: hasProject ? todo.projectId : "" });
};

async function remove(todo: Todo) {
  await deleteTodo(todo.id);
  notify(t("“{0}” was deleted", "„{0}“ je smazaný", todo.title), {
    label: t("Restore it", "Vrátit"),
    run: () => restore(todo).catch(report),
  });
}

/** Field that adds a task from one line, and then shows the list that contains it. */
function QuickEntry({ onAdd }: { onAdd: (group: Group) => void }) {
  const owners = useOwners();
  const [text, setText] = useDraft("tasks");
  const [chosen, setChosen] = useState<string>();
  const [owner, setOwner] = useState("user");
  const { busy, problem, attempt } = useAttempt();
  const field = useRef<HTMLFormElement>(null);
  const parsed = readTask(text);
  const due = parsed.due ?? chosen ?? "";
  const none = t("No day", "Bez termínu");

  const add = async () => {
    if (!parsed.title) return;
    await saveTodo({ title: parsed.title, due, owner });
    announce(t("“{0}” is on the list", "„{0}“ je na seznamu", parsed.title));
    onAdd(owner === "user" ? "mine" : "agents");
    setText((now) => (now === text ? "" : now)); // the user may have begun the next one
    setChosen((now) => (now === chosen ? undefined : now));
    moveFocusTo(field.current?.querySelector("input"), field.current);
  };
  return (
    <form
      ref={field}
      className={css.quick}
      onSubmit={(event) => {
        event.preventDefault();
        void attempt(add);
      }}
    >
      <TextField
        hideLabel
        autoFocus
        label={t("What needs to be done?", "Co je potřeba udělat?")}
        placeholder={t(
          "What needs to be done? Type “/fri” to make it due on Friday",
          "Co je potřeba udělat? „/pá“: termín v pátek",
        )}
        value={text}
        maxLength={260}
        onChange={setText}
      />
      <Select
        label={t("Due", "Termín")}
        value={due}
        options={includeDayOption(dayOptions(none), due)}
        createOptions={parseDayOptions}
        onChange={setChosen}
      />
      <Select label={t("Who will do it", "Kdo to udělá")} value={owner} options={owners} onChange={setOwner} />
      <Button type="submit" tone="main" icon={Plus} disabled={!parsed.title} busy={busy}>
        {t("Add", "Přidat")}
      </Button>
      {problem !== undefined && <Problem problem={problem} />}
    </form>
  );
}

function TaskRow({ todo, onOpen }: { todo: Todo; onOpen: () => void }) {
  const { agents, project, isAgentActive } = useWorkspace(({ agents, projects, tasks }) => ({
    agents,
    project: projects.find(({ id }) => id === todo.projectId)?.name,
    isAgentActive: Object.values(tasks).some((run) => run.agentId === todo.owner && !isOver(run)),
  }));
  const agent = agents.find(({ id }) => id === todo.owner);
  const done = todo.status === "done";
  // If its agent was stopped, has failed or has postponed the task, it can be started again.
  const isInProgress = todo.status === "doing" && isAgentActive;
  const isOverdue = !done && todo.due !== "" && todo.due < today();
  const toggle = done ? t("Open again", "Znovu otevřít") : t("Done", "Hotovo");
  const facts = [
    todo.owner === "" && t("Anyone available", "Kdokoli volný"),
    agent?.name,
    project,
    done ? todo.result : todo.note.split("\n")[0],
  ];
  const tick = async () => {
    await saveTodo({ id: todo.id, status: done ? "open" : "done" });
    announce(
      done
        ? t("“{0}” is open again", "Znovu k udělání: „{0}“", todo.title)
        : t("“{0}” is done", "Hotovo: „{0}“", todo.title),
    );
  };
  return (
    <div className={css.task} data-done={done || undefined}>
      <button
        type="button"
        role="checkbox"
        aria-checked={done}
        aria-label={`${toggle}: ${todo.title}`}
        data-tip={toggle}
        onClick={() => void tick().catch(report)}
      >
        <Check aria-hidden />
      </button>
      <Row
        title={todo.title}
        detail={facts.filter(Boolean).join(" · ")}
        trailing={
          <>
            {todo.status === "doing" && (
              <Badge tone="agent" dot={isAgentActive}>
                {t("in progress", "pracuje se")}
              </Badge>
            )}
            {todo.due && !done && <Badge tone={isOverdue ? "bad" : "plain"}>{formatDay(todo.due)}</Badge>}
            {agent && <Face agent={agent} size={24} working={isInProgress} />}
          </>
        }
        onPress={onOpen}
      />
      {agent && !done && !isInProgress && (
        <Button size="small" icon={Play} onPress={() => startTask(todo, agent)}>
          {t("Let {0} start", "Ať {0} začne", agent.name)}
        </Button>
      )}
    </div>
  );
}

const empty: Record<Group, () => string> = {
  mine: () =>
    t("Nothing for you to do. Write down whatever comes to mind.", "Nemáte žádné úkoly. Zapište, co vás napadne."),
  agents: () =>
    t(
      "Your agents have nothing on the list. Give them a task, or ask one in a chat to write down what it has to do.",
      "Vaši agenti nemají na seznamu nic. Zadejte jim úkol, nebo agenta v chatu požádejte, ať si zapíše, co má udělat.",
    ),
  done: () => t("Finished tasks will appear here.", "Tady se objeví hotové úkoly."),
};

/** The tasks that the user and the agents share. */
export default function Tasks() {
  const { todos, problem } = useTodos((state) => state);
  const [group, setGroup] = useState<Group>("mine");
  const [open, setOpen] = useState<string>();
  useMinuteTick();
  const groups = useMemo(() => {
    const all: Record<Group, Todo[]> = { mine: [], agents: [], done: [] };
    for (const todo of todos ?? []) all[groupOf(todo)].push(todo);
    all.mine.sort(byDay);
    all.agents.sort(byDay);
    all.done.sort(compareDone);
    return all;
  }, [todos]);
  const shown = groups[group];
  const opened = todos?.find(({ id }) => id === open);
  const label = (name: string, count: number) => (count > 0 ? `${name} ${count}` : name);

  const press = (event: KeyboardEvent) => {
    const place = (event.target as Element).closest<HTMLElement>("[data-index]")?.dataset.index;
    const todo = place === undefined ? undefined : shown[Number(place)];
    if (event.key === "Delete" && todo) remove(todo).catch(report);
  };
  const clear = async () => {
    await clearDoneTodos();
    setGroup("mine");
  };
  return (
    <section className={css.tasks}>
      <header>
        <h1>{t("Tasks", "Úkoly")}</h1>
        <RadioGroup
          label={t("Which tasks", "Které úkoly")}
          value={group}
          onChange={setGroup}
          options={[
            { value: "mine", label: label(t("Mine", "Moje"), groups.mine.length) },
            { value: "agents", label: label(t("Agents'", "Agentů"), groups.agents.length) },
            { value: "done", label: label(t("Done", "Hotovo"), groups.done.length) },
          ]}
        />
      </header>
      <QuickEntry onAdd={setGroup} />
      {problem !== undefined && <Problem problem={problem} />}
      {!todos && problem === undefined && <BusyIndicator label={t("Opening the tasks…", "Otevírají se úkoly…")} />}
      {todos && shown.length === 0 && <p className={css.none}>{empty[group]()}</p>}
      {group === "agents" && shown.length > 0 && <p className={css.facts}>{agentTasksInWords()}</p>}
      {shown.length > 0 && (
        <div className={css.list} onKeyDown={press}>
          <VirtualList
            key={group}
            rows
            label={t("Tasks", "Úkoly")}
            items={shown}
            identify={({ id }) => id}
            render={(todo) => <TaskRow todo={todo} onOpen={() => setOpen(todo.id)} />}
          />
        </div>
      )}
      {group === "done" && shown.length > 0 && (
        <footer>
          <Button size="small" onPress={clear}>
            {t("Clear finished tasks", "Uklidit hotové úkoly")}
          </Button>
        </footer>
      )}
      {opened && (
        <TaskForm
          key={opened.id}
          todo={opened}
          onOpen={() => setOpen(opened.id)}
          onClose={() => setOpen(undefined)}
          onRemove={() => remove(opened)}
        />
      )}
    </section>
  );
}
