import { useState } from "react";
import { call } from "../../bridge/call";
import { useAsync } from "../../bridge/useAsync";
import { workspaceCall } from "../../bridge/workspace";
import { Badge } from "../../components/Badge";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { SearchField } from "../../components/Field";
import { Card, CardRow, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { notify } from "../../components/Toast";
import { t } from "../../texts";
import type { Plugin } from "./skills";

const maxShown = 40;

interface Props {
  installed: Plugin[];
  onAdded: () => Promise<unknown>;
  onClose: () => void;
}

/** Official plugins of Claude Code, which installs them itself. */
export function AddPlugin({ installed, onAdded, onClose }: Props) {
  const [search, setSearch] = useState("");
  const { value, problem, reload } = useAsync(() => workspaceCall("offeredPlugins", {}), []);
  const query = search.trim().toLowerCase();
  const shown = (value ?? [])
    .filter(({ name, description }) => `${name} ${description}`.toLowerCase().includes(query))
    .sort((left, right) => right.installs - left.installs)
    .slice(0, maxShown);
  const isInstalled = (name: string) =>
    installed.some((plugin) => plugin.name === name && plugin.marketplace === "claude-plugins-official");
  // A plugin can be installed by its name even if Claude Code lists none yet.
  const typed = /^[a-z0-9][a-z0-9-]*$/.test(query) && !shown.some(({ name }) => name === query) ? query : undefined;
  const install = async (name: string) => {
    await call("install_plugin", { name });
    await onAdded();
    notify(t("{0} is installed", "{0} je nainstalovaný", name));
  };
  const line = (name: string, description?: string) => (
    <CardRow key={name} title={name} detail={description}>
      {isInstalled(name) ? (
        <Badge tone="good">{t("installed", "nainstalováno")}</Badge>
      ) : (
        <Button size="small" onPress={() => install(name)}>
          {t("Install", "Nainstalovat")}
        </Button>
      )}
    </CardRow>
  );
  return (
    <Dialog wide title={t("Plugins for Claude Code", "Pluginy pro Claude Code")} onClose={onClose}>
      <SearchField label={t("Find a plugin", "Najít plugin")} value={search} onChange={setSearch} />
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {!value && problem === undefined && (
        <BusyIndicator label={t("Asking Claude Code what's available", "Claude Code zjišťuje, co je k mání")} />
      )}
      {(shown.length > 0 || typed) && (
        <Card>
          {shown.map(({ name, description }) => line(name, description))}
          {typed && line(typed)}
        </Card>
      )}
      {value?.length === 0 && !typed && (
        <p>
          {t(
            "Claude Code doesn't know any plugins yet. Type the name of one to install it.",
            "Claude Code zatím žádné pluginy nezná. Napište název toho, který chcete nainstalovat.",
          )}
        </p>
      )}
    </Dialog>
  );
}
