import type { Task } from "../../bridge/records";
import { isOver } from "../../bridge/runs";
import { useAnswer } from "../../bridge/useAnswer";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { go } from "../../frame/place";
import { Badge } from "../../parts/Badge";
import { Row } from "../../parts/Row";
import { Section } from "../../parts/Page";
import { counted, formatAgo, t, useMinute } from "../../texts";
import { Face } from "../chat/Face";
import { placeOfRun, stateOf, useTaking } from "../work/runs";
import { useAbout } from "../work/useAbout";
import { Some } from "./Some";

const filesIn = ({ changeCount, changes }: Task) =>
  counted(
    changeCount ?? changes?.length ?? 0,
    ["{0} changed file", "{0} changed files"],
    ["{0} změněný soubor", "{0} změněné soubory", "{0} změněných souborů"],
  );

function Change({ task, about }: { task: Task; about: string }) {
  const { agent, name } = useTaking(task);
  const state = stateOf(task);
  return (
    <Row
      leading={<Face agent={agent} size={30} />}
      title={about}
      detail={[name, filesIn(task), formatAgo(task.finishedAt ?? task.createdAt)].join(" · ")}
      trailing={state && <Badge tone={state.tone}>{state.label}</Badge>}
      onPress={() => go("work", placeOfRun(task))}
    />
  );
}

/** The runs that have changed files of the project, the latest first. */
export function Changes({ project }: { project: string }) {
  const over = useWorkspace(({ tasks }) => Object.values(tasks).filter(isOver).length);
  const { value } = useAnswer(() => workspaceCall("endedRuns", { project, changed: true }), [project, over]);
  const about = useAbout();
  useMinute();
  if (!value?.items.length) return null;
  return (
    <Section title={t("Changes", "Změny")}>
      <Some items={value.items} render={(task) => <Change key={task.id} task={task} about={about(task)} />} />
    </Section>
  );
}
