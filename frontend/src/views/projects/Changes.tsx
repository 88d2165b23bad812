import type { Task } from "../../bridge/records";
import { isOver } from "../../bridge/runs";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Badge } from "../../components/Badge";
import { Row } from "../../components/Row";
import { Section } from "../../components/Page";
import { counted, formatAgo, t, useMinuteTick } from "../../texts";
import { Face } from "../chat/Face";
import { workPageId, stateOf, useRunAssignment } from "../work/runs";
import { useRunTitle } from "../work/useRunTitle";
import { ShortList } from "./ShortList";

const countFiles = ({ changeCount, changes }: Task) =>
  counted(
    changeCount ?? changes?.length ?? 0,
    ["{0} changed file", "{0} changed files"],
    ["{0} změněný soubor", "{0} změněné soubory", "{0} změněných souborů"],
  );

function Change({ task, about }: { task: Task; about: string }) {
  const { agent, name } = useRunAssignment(task);
  const state = stateOf(task);
  return (
    <Row
      leading={<Face agent={agent} size={30} />}
      title={about}
      detail={[name, countFiles(task), formatAgo(task.finishedAt ?? task.createdAt)].join(" · ")}
      trailing={state && <Badge tone={state.tone}>{state.label}</Badge>}
      onPress={() => navigate("work", workPageId(task))}
    />
  );
}

/** The runs that have changed files of the project, the latest first. */
export function Changes({ project }: { project: string }) {
  const over = useWorkspace(({ tasks }) => Object.values(tasks).filter(isOver).length);
  const { value } = useAsync(() => workspaceCall("endedRuns", { project, changed: true }), [project, over]);
  const about = useRunTitle();
  useMinuteTick();
  if (!value?.items.length) return null;
  return (
    <Section title={t("Changes", "Změny")}>
      <ShortList items={value.items} render={(task) => <Change key={task.id} task={task} about={about(task)} />} />
    </Section>
  );
}
