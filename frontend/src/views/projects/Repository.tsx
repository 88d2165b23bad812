import { Code, SquareTerminal } from "lucide-react";
import { call } from "../../bridge/call";
import { useAsync } from "../../bridge/useAsync";
import { useAdvanced } from "../../frame/modes";
import { Button } from "../../components/Button";
import { Card, CardRow, Problem } from "../../components/Page";
import { counted, formatAgo, t, useMinuteTick } from "../../texts";

interface State {
  repo: boolean;
  branch?: string;
  ahead?: number | null;
  behind?: number | null;
  changes?: { status: string; path: string }[];
  commits?: { hash: string; subject: string; at: number }[];
}

declare module "../../bridge/commands" {
  interface Results {
    dev_tools: State;
  }
}

const maxShown = 8;

function History({ branch, ahead, behind, changes = [], commits = [] }: State) {
  useMinuteTick();
  // Arrows for the number of commits to push and to pull.
  const distance = [ahead && `↑ ${ahead}`, behind && `↓ ${behind}`].filter(Boolean).join("  ");
  return (
    <Card>
      <CardRow title={branch} detail={distance || undefined} />
      {changes.length > 0 && (
        <CardRow
          title={counted(
            changes.length,
            ["{0} changed file", "{0} changed files"],
            ["{0} změněný soubor", "{0} změněné soubory", "{0} změněných souborů"],
          )}
          detail={changes
            .slice(0, maxShown)
            .map(({ path }) => path)
            .join(", ")}
        />
      )}
      {commits.map(({ hash, subject, at }) => (
        <CardRow key={hash} title={subject} detail={formatAgo(at)} />
      ))}
    </Card>
  );
}

/** Git status and history of a project's folder. */
export function Repository({ folder }: { folder: string }) {
  const { value: state, problem } = useAsync(() => call("dev_tools", { action: "git", folder }), [folder]);
  return (
    <>
      {problem !== undefined && <Problem problem={problem} />}
      {state?.repo && <History {...state} />}
    </>
  );
}

/** Buttons that open the folder in an editor or a terminal. */
export function DeveloperTools({ folder }: { folder: string }) {
  if (!useAdvanced()) return null;
  const open = (action: string) => () => call("dev_tools", { action, folder });
  return (
    <>
      <Button size="small" icon={Code} onPress={open("vscode")}>
        {t("Editor", "Editor")}
      </Button>
      <Button size="small" icon={SquareTerminal} onPress={open("terminal")}>
        {t("Terminal", "Terminál")}
      </Button>
    </>
  );
}
