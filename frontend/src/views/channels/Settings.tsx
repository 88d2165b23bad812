import { useState } from "react";
import { type Channel, savesAsDraft, saveChannel, setWriter, writesFor } from "../../bridge/channels";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { TextField, TimeField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { agentOption } from "../../components/options";
import { useAttempt } from "../../components/useAttempt";
import { formatNumber, t } from "../../texts";
import { isTime } from "../../texts/days";
import { useConnectedCalendars } from "../calendars/agenda";
import { privacyOptions } from "./ConfirmAccounts";
import { unusedName } from "./findAccounts";
import css from "./channels.module.css";

const limits = [1, 2, 3, 5, 10, 20, 50];

/** Settings of a channel: the agent that writes for it, and the rest under "More". */
export function Settings({ channel, onClose }: { channel: Channel; onClose: () => void }) {
  const agents = useWorkspace(({ agents }) => agents);
  const hasCalendar = useConnectedCalendars().length > 0;
  const before = agents.find((agent) => writesFor(agent, [channel]))?.id ?? "";
  const [writer, setWriterId] = useState(before);
  // Only the changed fields, since the sign-in can be renewed meanwhile.
  const [changes, setChanges] = useState<Partial<Channel>>({});
  const draft: Channel = { ...channel, ...changes };
  const { busy, problem, attempt } = useAttempt();
  const change = (more: Partial<Channel>) => setChanges((current) => ({ ...current, ...more }));
  const alwaysAsks = savesAsDraft(channel) || channel.platform === "reddit";

  const save = () =>
    attempt(async () => {
      await saveChannel({ ...draft, name: unusedName(draft.name, channel.platform, channel.id) });
      if (writer !== before) await setWriter(channel, writer || undefined);
      onClose();
    });
  return (
    <Dialog
      title={channel.name}
      onClose={onClose}
      onSubmit={save}
      footer={
        <Button type="submit" tone="main" busy={busy} disabled={!!changes.sendTime && !isTime(changes.sendTime)}>
          {t("Save", "Uložit")}
        </Button>
      }
    >
      <Select
        showLabel
        label={t("Posts are written by", "Příspěvky píše")}
        value={writer}
        options={[{ value: "", label: t("Nobody", "Nikdo") }, ...agents.map(agentOption)]}
        onChange={setWriterId}
      />
      {channel.platform === "youtube" && (
        <Select
          showLabel
          label={t("Who may see the videos", "Kdo smí videa vidět")}
          value={channel.credentials.privacy as "private"}
          options={privacyOptions()}
          onChange={(privacy) => change({ credentials: { ...draft.credentials, privacy } })}
        />
      )}
      <details className={css.more}>
        <summary>{t("More", "Další")}</summary>
        <div>
          <TextField label={t("Name", "Název")} value={draft.name} onChange={(name) => change({ name })} />
          {!alwaysAsks && (
            <Toggle
              label={t("Goes out without asking me", "Zveřejňovat bez ptaní")}
              hint={
                hasCalendar
                  ? t(
                      "The posts go out without anyone checking them. Anybody can send you an invitation, and what it says can change what the agent posts.",
                      "Příspěvky vyjdou, aniž je někdo zkontroluje. Pozvánku do kalendáře vám může poslat kdokoli a její text může ovlivnit, co agent zveřejní.",
                    )
                  : t("The posts go out without anyone checking them.", "Příspěvky vyjdou, aniž je někdo zkontroluje.")
              }
              checked={draft.mode === "auto"}
              onChange={(auto) => change({ mode: auto ? "auto" : "approve" })}
            />
          )}
          <Select
            showLabel
            label={t("Posts a day, at most", "Příspěvků denně, nejvýš")}
            value={String(draft.dailyLimit)}
            options={[...new Set([...limits, draft.dailyLimit])]
              .sort((left, right) => left - right)
              .map((limit) => ({ value: String(limit), label: formatNumber(limit) }))}
            onChange={(limit) => change({ dailyLimit: Number(limit) })}
          />
          <TimeField
            optional
            label={t("Not before", "Ne dřív než")}
            hint={t(
              "A time you choose for a post yourself still applies.",
              "Čas, který u příspěvku zvolíte sami, platí i tak.",
            )}
            value={draft.sendTime ?? ""}
            onChange={(sendTime) => change({ sendTime })}
          />
        </div>
      </details>
      {problem !== undefined && <Problem problem={problem} />}
    </Dialog>
  );
}
