import { RefreshCw } from "lucide-react";
import { useState } from "react";
import { BackendError, call } from "../../bridge/call";
import { openLink } from "../../bridge/openLink";
import { useAsync } from "../../bridge/useAsync";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { Code } from "../../components/Code";
import { Dialog } from "../../components/Dialog";
import { Initial } from "../../components/Initial";
import { Card, CardRow, Page, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { notify } from "../../components/Toast";
import { t } from "../../texts";

interface Program {
  id: string;
  name: string;
  url: string;
  path: string | null;
}

interface Inventory {
  wingetAvailable: boolean;
  tools: Program[];
}

interface Plan {
  id: string;
  toolId: string;
  name: string;
  version: string;
  details: string;
}

declare module "../../bridge/commands" {
  interface Results {
    local_tools_action: unknown;
  }
}

const toolAction = (action: string, payload: object) =>
  call("local_tools_action", { action, payload: { ...payload, confirmed: true } });

const uses: Record<string, () => string> = {
  python: () => t("Calculations, tables and documents", "Výpočty, tabulky a dokumenty"),
  blender: () => t("3D images and films", "3D obrázky a filmy"),
  node: () => t("Websites, and most tool servers", "Weby a většina serverů nástrojů"),
  git: () => t("File versions and other people's projects", "Verze souborů a cizí projekty"),
  gh: () => t("Work on GitHub", "Práce na GitHubu"),
};

/** Shows what the package manager will install, before it does. */
function Installation({
  plan,
  onDone,
  onClose,
}: {
  plan: Plan;
  onDone: (now: Inventory) => void;
  onClose: () => void;
}) {
  const install = async () => {
    const { status, inventory } = (await toolAction("install", { toolId: plan.toolId, planId: plan.id })) as {
      status: string;
      inventory: Inventory;
    };
    onDone(inventory);
    onClose();
    if (status !== "installer-complete")
      throw new BackendError(t("{0} wasn't installed.", "{0} se nenainstaloval.", plan.name));
    notify(t("{0} is installed", "{0} je nainstalovaný", plan.name));
  };
  return (
    <Dialog
      wide
      title={`${plan.name} ${plan.version}`}
      onClose={onClose}
      footer={
        <Button tone="main" onPress={install}>
          {t("Install", "Nainstalovat")}
        </Button>
      }
    >
      <Code showAll text={plan.details} />
    </Dialog>
  );
}

/** Programs that agents and their tool servers often need, and whether they are installed. */
export default function LocalPrograms() {
  const { value, problem, reload, set } = useAsync(() => toolAction("inspect", {}) as Promise<Inventory>, []);
  const [plan, setPlan] = useState<Plan>();
  if (problem && !value) return <Problem problem={problem} onRetry={reload} />;
  if (!value) return <BusyIndicator label={t("Looking for programs", "Hledají se programy")} />;
  return (
    <Page
      title={t("Programs on this computer", "Programy v tomto počítači")}
      lead={t("Agents can do more with these installed.", "Agenti toho umějí víc, když jsou nainstalované.")}
      actions={<IconButton icon={RefreshCw} label={t("Check again", "Zkontrolovat znovu")} onPress={reload} />}
    >
      <Card>
        {value.tools.map((program) => (
          <CardRow
            key={program.id}
            leading={<Initial name={program.name} />}
            title={program.name}
            detail={program.path ?? uses[program.id]?.()}
          >
            {program.path ? (
              <Badge tone="good">{t("installed", "nainstalováno")}</Badge>
            ) : value.wingetAvailable ? (
              <Button
                size="small"
                onPress={async () => setPlan((await toolAction("preview-install", { toolId: program.id })) as Plan)}
              >
                {t("Install", "Nainstalovat")}
              </Button>
            ) : (
              <Button size="small" onPress={() => openLink(program.url)}>
                {t("Open website", "Otevřít web")}
              </Button>
            )}
          </CardRow>
        ))}
      </Card>
      {plan && <Installation plan={plan} onDone={set} onClose={() => setPlan(undefined)} />}
    </Page>
  );
}
