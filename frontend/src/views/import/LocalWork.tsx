import { Folder } from "lucide-react";
import { useState } from "react";
import { call } from "../../bridge/call";
import { useAsync } from "../../bridge/useAsync";
import { refreshWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { ClickGuard } from "../../components/QuestionCard";
import { Button } from "../../components/Button";
import { Card, CardRow, Problem, Section } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { notify, report } from "../../components/Toast";
import { counted, formatAgo, t, useMinuteTick } from "../../texts";
import { showAllLabel } from "../projects/ShortList";
import { reportText } from "./importTexts";

interface WorkFolder {
  folder: string;
  name: string;
  exists: boolean;
  codex: number;
  claude: number;
  last: number;
  project: string | null;
}

declare module "../../bridge/commands" {
  interface Results {
    local_work: WorkFolder[];
    adopt_local_work: {
      projectId: string;
      created: boolean;
      skipped: number;
      newConversations: number;
      newMessages: number;
    };
  }
}

const maxShown = 6;

const sessionsText = (count: number, program: string) =>
  count > 0 &&
  `${program}: ${counted(count, ["{0} session", "{0} sessions"], ["{0} relace", "{0} relace", "{0} relací"])}`;

/** Work that coding agents have done on this computer outside of Tavrel, by folder. */
export function LocalWork() {
  const work = useAsync(() => call("local_work"), []);
  const [all, setAll] = useState(false);
  useMinuteTick();
  const adopt = async ({ folder, name, exists }: WorkFolder) => {
    const adopted = await call("adopt_local_work", { folder, name });
    await Promise.all([refreshWorkspace(), work.reload()]);
    notify(
      reportText({ ...adopted, updatedMessages: 0 }),
      exists
        ? { label: t("Go to project", "K projektu"), run: () => navigate("projects", adopted.projectId) }
        : {
            label: t("Choose another folder", "Vybrat jinou složku"),
            run: () => navigate("projects", adopted.projectId, "edit"),
          },
    );
    if (adopted.skipped > 0) report(t("Some of it couldn't be read", "Něco z toho nešlo přečíst"));
  };
  const found = work.value ?? [];
  return (
    <Section
      title={t("Agents on this computer", "Agenti na tomto počítači")}
      lead={t(
        "What Claude Code and Codex have done here outside Tavrel. Each folder becomes a project with its conversations.",
        "Co tu Claude Code a Codex udělaly mimo Tavrel. Z každé složky bude projekt se svými konverzacemi.",
      )}
    >
      {work.problem !== undefined && <Problem problem={work.problem} onRetry={work.reload} />}
      {!work.value && !work.problem && <BusyIndicator small label={t("Looking for them…", "Hledají se…")} />}
      {work.value && (
        <ClickGuard>
          <Card>
            {found.slice(0, all ? undefined : maxShown).map((one) => (
              <CardRow
                key={one.folder}
                leading={<Folder aria-hidden />}
                title={one.project ?? one.name}
                detail={[
                  !one.exists && t("This folder is gone", "Tahle složka už neexistuje"),
                  one.folder,
                  sessionsText(one.claude, "Claude Code"),
                  sessionsText(one.codex, "Codex"),
                  formatAgo(one.last),
                ]
                  .filter(Boolean)
                  .join(" · ")}
              >
                <Button onPress={() => adopt(one)}>
                  {one.project ? t("Import what's new", "Importovat, co je nové") : t("Import this", "Importovat")}
                </Button>
              </CardRow>
            ))}
            {found.length > maxShown && !all && (
              <div>
                <Button tone="quiet" onPress={() => setAll(true)}>
                  {showAllLabel(found.length)}
                </Button>
              </div>
            )}
            {found.length === 0 && (
              <CardRow
                title={t("Nothing found", "Nic se nenašlo")}
                detail={t(
                  "Neither program has been used here by this user.",
                  "Tento uživatel tu žádný z těch programů nepoužíval.",
                )}
              />
            )}
          </Card>
        </ClickGuard>
      )}
    </Section>
  );
}
