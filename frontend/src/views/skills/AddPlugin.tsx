import { useState } from "react";
import { call } from "../../bridge/call";
import { useAnswer } from "../../bridge/useAnswer";
import { workspaceCall } from "../../bridge/workspace";
import { Badge } from "../../parts/Badge";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { SearchField } from "../../parts/Field";
import { Card, Entry, Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { notify } from "../../parts/Toast";
import { t } from "../../texts";
import type { Plugin } from "./setup";

const mostShown = 40;

interface Props {
  installed: Plugin[];
  onAdded: () => Promise<unknown>;
  onClose: () => void;
}

/** Official plugins of Claude Code, which installs them itself. */
export function AddPlugin({ installed, onAdded, onClose }: Props) {
  const [search, setSearch] = useState("");
  const { value, problem, reload } = useAnswer(() => workspaceCall("offeredPlugins", {}), []);
  const wanted = search.trim().toLowerCase();
  const shown = (value ?? [])
    .filter(({ name, description }) => `${name} ${description}`.toLowerCase().includes(wanted))
    .sort((left, right) => right.installs - left.installs)
    .slice(0, mostShown);
  const isThere = (name: string) =>
    installed.some((plugin) => plugin.name === name && plugin.marketplace === "claude-plugins-official");
  // A plugin can be installed by its name even if Claude Code lists none yet.
  const typed = /^[a-z0-9][a-z0-9-]*$/.test(wanted) && !shown.some(({ name }) => name === wanted) ? wanted : undefined;
  const install = async (name: string) => {
    await call("install_plugin", { name });
    await onAdded();
    notify(t("{0} is installed", "{0} je nainstalovaný", name));
  };
  const line = (name: string, description?: string) => (
    <Entry key={name} title={name} detail={description}>
      {isThere(name) ? (
        <Badge tone="good">{t("installed", "nainstalováno")}</Badge>
      ) : (
        <Button size="small" onPress={() => install(name)}>
          {t("Install", "Nainstalovat")}
        </Button>
      )}
    </Entry>
  );
  return (
    <Dialog wide title={t("Plugins for Claude Code", "Pluginy pro Claude Code")} onClose={onClose}>
      <SearchField label={t("Find a plugin", "Najít plugin")} value={search} onChange={setSearch} />
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {!value && problem === undefined && (
        <Working label={t("Asking Claude Code what's available", "Claude Code zjišťuje, co je k mání")} />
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
