import { Folder } from "lucide-react";
import { useState } from "react";
import { call } from "../../bridge/call";
import { useAnswer } from "../../bridge/useAnswer";
import { refreshWorkspace } from "../../bridge/workspace";
import { go } from "../../frame/place";
import { Settled } from "../../parts/Asking";
import { Button } from "../../parts/Button";
import { Card, Entry, Problem, Section } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { notify, report } from "../../parts/Toast";
import { counted, formatAgo, t, useMinute } from "../../texts";
import { allOf } from "../projects/Some";
import { reportText } from "./words";

interface Work {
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
    local_work: Work[];
    adopt_local_work: {
      projectId: string;
      created: boolean;
      skipped: number;
      newConversations: number;
      newMessages: number;
    };
  }
}

const inView = 6;

const sessionsText = (count: number, program: string) =>
  count > 0 &&
  `${program}: ${counted(count, ["{0} session", "{0} sessions"], ["{0} relace", "{0} relace", "{0} relací"])}`;

/** Work that coding agents have done on this computer outside of Tavrel, by folder. */
export function LocalWork() {
  const work = useAnswer(() => call("local_work"), []);
  const [all, setAll] = useState(false);
  useMinute();
  const take = async ({ folder, name, exists }: Work) => {
    const taken = await call("adopt_local_work", { folder, name });
    await Promise.all([refreshWorkspace(), work.reload()]);
    notify(
      reportText({ ...taken, updatedMessages: 0 }),
      exists
        ? { label: t("Go to project", "K projektu"), run: () => go("projects", taken.projectId) }
        : {
            label: t("Choose another folder", "Vybrat jinou složku"),
            run: () => go("projects", taken.projectId, "edit"),
          },
    );
    if (taken.skipped > 0) report(t("Some of it couldn't be read", "Něco z toho nešlo přečíst"));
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
      {!work.value && !work.problem && <Working small label={t("Looking for them…", "Hledají se…")} />}
      {work.value && (
        <Settled>
          <Card>
            {found.slice(0, all ? undefined : inView).map((one) => (
              <Entry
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
                <Button onPress={() => take(one)}>
                  {one.project ? t("Import what's new", "Importovat, co je nové") : t("Import this", "Importovat")}
                </Button>
              </Entry>
            ))}
            {found.length > inView && !all && (
              <div>
                <Button tone="quiet" onPress={() => setAll(true)}>
                  {allOf(found.length)}
                </Button>
              </div>
            )}
            {found.length === 0 && (
              <Entry
                title={t("Nothing found", "Nic se nenašlo")}
                detail={t(
                  "Neither program has been used here by this user.",
                  "Tento uživatel tu žádný z těch programů nepoužíval.",
                )}
              />
            )}
          </Card>
        </Settled>
      )}
    </Section>
  );
}
