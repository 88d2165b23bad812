import { FolderKanban } from "lucide-react";
import { useState } from "react";
import { useAsync } from "../../bridge/useAsync";
import { refreshWorkspace, useWorkspace, workspaceCall } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Card, CardRow, Problem, Section } from "../../components/Page";
import { notify } from "../../components/Toast";
import { t } from "../../texts";
import { chatsText } from "./importTexts";

interface ChatGptProject {
  id: string;
  count: number;
  titles: string[];
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    chatgptProjects: { payload: object; result: ChatGptProject[] };
    fileChatgptProject: {
      payload: { id: string; name: string };
      result: { projectId: string; conversations: number };
    };
  }
}

async function assignProject(id: string, name: string) {
  const { projectId } = await workspaceCall("fileChatgptProject", { id, name });
  await refreshWorkspace();
  notify(t("The chats are now in their project", "Chaty jsou ve svém projektu"), {
    label: t("Go to project", "K projektu"),
    run: () => navigate("projects", projectId),
  });
}

function NameProject({ project, onClose }: { project: ChatGptProject; onClose: (isAssigned: boolean) => void }) {
  const [name, setName] = useState("");
  const [problem, setProblem] = useState<unknown>();
  const create = async () => {
    try {
      await assignProject(project.id, name);
      onClose(true);
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <Dialog
      title={t("What is this project called?", "Jak se tento projekt jmenuje?")}
      lead={project.titles.filter(Boolean).join(" · ")}
      onClose={() => onClose(false)}
      onSubmit={create}
      footer={
        <>
          <Button onPress={() => onClose(false)}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" type="submit" disabled={!name.trim()}>
            {t("Create the project", "Vytvořit projekt")}
          </Button>
        </>
      }
    >
      <TextField label={t("Name", "Název")} value={name} onChange={setName} maxLength={120} />
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}

/** Projects from ChatGPT exports. These contain no names of projects, but tell which chats belong together. */
export function ChatGptProjects() {
  const done = useWorkspace(({ imports }) => imports.filter(({ status }) => status === "completed").length);
  const projects = useAsync(() => workspaceCall("chatgptProjects", {}), [done]);
  const named = useWorkspace(({ projects }) => projects);
  const [chosen, setChosen] = useState<ChatGptProject>();
  if (projects.problem === undefined && !projects.value?.length) return null;
  const close = (isAssigned: boolean) => {
    setChosen(undefined);
    if (isAssigned) void projects.reload();
  };
  return (
    <Section
      title={t("ChatGPT projects", "Projekty z ChatGPT")}
      lead={t(
        "ChatGPT doesn't export the names of your projects, only which chats belong together. You can name them again here.",
        "ChatGPT neexportuje názvy vašich projektů, jen to, které chaty k sobě patří. Tady je můžete znovu pojmenovat.",
      )}
    >
      {projects.problem !== undefined && <Problem problem={projects.problem} onRetry={projects.reload} />}
      <Card>
        {(projects.value ?? []).map((project) => {
          // A later export can contain more chats of a project that already has a name.
          const known = named.find(({ source }) => source?.gizmo === project.id);
          const titles = project.titles.filter(Boolean).join(" · ");
          return (
            <CardRow
              key={project.id}
              leading={<FolderKanban aria-hidden />}
              title={known?.name ?? chatsText(project.count)}
              detail={known ? `${chatsText(project.count)} · ${titles}` : titles}
            >
              {known ? (
                <Button onPress={() => assignProject(project.id, known.name).then(projects.reload)}>
                  {t("Add", "Přidat")}
                </Button>
              ) : (
                <Button onPress={() => setChosen(project)}>{t("Name it", "Pojmenovat")}…</Button>
              )}
            </CardRow>
          );
        })}
      </Card>
      {chosen && <NameProject project={chosen} onClose={close} />}
    </Section>
  );
}
