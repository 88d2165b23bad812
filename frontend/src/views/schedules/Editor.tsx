import { Plus, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import { useUnsaved } from "../../bridge/drafts";
import { useWorkspace } from "../../bridge/workspace";
import { useAdvanced } from "../../frame/modes";
import { navigate, deferNavigation } from "../../frame/route";
import { Button, IconButton } from "../../components/Button";
import { RadioGroup, Toggle } from "../../components/Choice";
import { TextArea, TextField, TimeField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Card, Page, Problem, Section } from "../../components/Page";
import { notify } from "../../components/Toast";
import { agentOption } from "../../components/options";
import { formatClock, truncate, t } from "../../texts";
import { clockOf, isTime, dayOptions, today, parseDayOptions, includeDayOption } from "../../texts/days";
import { hoursInWords, intervalInWords } from "../../texts/intervals";
import { ModelChoice } from "../accounts/ModelChoice";
import { effortOptions } from "../accounts/models";
import { selectRightsData } from "../agents/rights";
import { Hire } from "../gallery/Hire";
import { sharingRow } from "../plan/ideas";
import { WeekdayPicker } from "./WeekdayPicker";
import { Feeds } from "./Feeds";
import { Rights } from "./Rights";
import css from "./schedules.module.css";
import {
  type Schedule,
  immediateStartInWords,
  hourly,
  presetPrompts,
  saveSchedule,
  startNow,
  withAccount,
} from "./schedules";

const intervals = [15, 30, 60, 120, 180, 240, 360, 720, 1440];
const hours = [6, 12, 24, 48, 72];

interface PieceProps {
  schedule: Schedule;
  change: (more: Partial<Schedule>) => void;
}

function Times({ schedule, change }: PieceProps) {
  const more = schedule.moreTimes ?? [];
  const set = (index: number, time: string) => change({ moreTimes: more.with(index, time) });
  return (
    <>
      <TimeField hideLabel label={t("Time", "Čas")} value={schedule.time} onChange={(time) => change({ time })} />
      {more.map((time, index) => (
        <span key={index} className={css.group}>
          <TimeField
            hideLabel
            label={t("Another time", "Další čas")}
            value={time}
            onChange={(next) => set(index, next)}
          />
          <IconButton
            size="small"
            icon={X}
            label={t("Remove {0}", "Odebrat {0}", formatClock(time) || time)}
            onPress={() => change({ moreTimes: more.toSpliced(index, 1) })}
          />
        </span>
      ))}
      {more.length < 11 && (
        <IconButton
          size="small"
          icon={Plus}
          label={t("Another time", "Další čas")}
          onPress={() => change({ moreTimes: [...more, more.at(-1) ?? schedule.time] })}
        />
      )}
    </>
  );
}

function IntervalFields({ schedule, change }: PieceProps) {
  const chosen = schedule.everyMinutes ?? 60;
  const options = [...new Set([...intervals, chosen])].sort((left, right) => left - right);
  return (
    <>
      <Select
        label={t("How often", "Jak často")}
        value={String(chosen)}
        options={options.map((minutes) => ({ value: String(minutes), label: intervalInWords(minutes) }))}
        onChange={(minutes) => change({ everyMinutes: Number(minutes) })}
      />
      <span>{t("from", "od")}</span>
      <TimeField hideLabel label={t("From", "Od")} value={schedule.time} onChange={(time) => change({ time })} />
      <span>{t("to", "do")}</span>
      <TimeField hideLabel label={t("To", "Do")} value={schedule.until ?? ""} onChange={(until) => change({ until })} />
    </>
  );
}

/** The days, times and agent of a schedule, arranged as a sentence. */
function Sentence({ schedule, change }: PieceProps) {
  const agents = useWorkspace(({ agents }) => agents);
  const isKnown = agents.some(({ id }) => id === schedule.agentId);
  return (
    <div className={css.sentence}>
      <WeekdayPicker days={schedule.days} onChange={(days) => change({ days })} />
      {schedule.watch ? <IntervalFields {...{ schedule, change }} /> : <span>{t("at", "v")}</span>}
      {!schedule.watch && <Times {...{ schedule, change }} />}
      {agents.length > 0 && (
        <Select
          label={t("Agent", "Agent")}
          value={isKnown ? schedule.agentId : ""}
          options={[
            ...(isKnown ? [] : [{ value: "", label: t("Choose an agent", "Vyberte agenta") }]),
            ...agents.map(agentOption),
          ]}
          onChange={(agentId) => change({ agentId, accountId: "", model: "" })}
        />
      )}
      <span>{schedule.watch ? t("looks at this:", "se podívá na tohle:") : t("does this:", "udělá tohle:")}</span>
    </div>
  );
}

/** Ready-made tasks with their settings. */
function PresetButtons({ hidden, change }: Pick<PieceProps, "change"> & { hidden: boolean }) {
  const texts = presetPrompts();
  const ready: [string, Partial<Schedule>][] = [
    [t("Morning briefing", "Ranní přehled"), { prompt: texts.morning, briefing: true }],
    [t("Today's news", "Dnešní zprávy"), { prompt: texts.news, news: true, newsHours: 24 }],
    [
      t("Watch for anything that needs me", "Hlídat, jestli mě někde není potřeba"),
      { prompt: texts.attention, ...hourly },
    ],
  ];
  return (
    <div className={css.presets} data-hidden={hidden || undefined}>
      {ready.map(([name, settings]) => (
        <Button key={name} size="small" onPress={() => change({ name, ...settings })}>
          {name}
        </Button>
      ))}
    </div>
  );
}

function Extras({ schedule, change }: PieceProps) {
  const advanced = useAdvanced();
  const sharesIdeas = useWorkspace(({ settings }) => settings.some(({ id }) => id === sharingRow));
  return (
    <Card>
      <Toggle
        label={t("What's happened since yesterday", "Co se stalo od včerejška")}
        hint={t("What your agents did, and what's waiting for you.", "Co dělali vaši agenti a co na vás čeká.")}
        checked={schedule.briefing ?? false}
        onChange={(briefing) => change({ briefing })}
      />
      <Toggle
        label={t("News", "Zprávy")}
        hint={t(
          "Tavrel reads the sources itself; the agent picks from them.",
          "Zdroje čte sám Tavrel, agent z nich vybírá.",
        )}
        checked={schedule.news ?? false}
        onChange={(news) => change({ news, newsHours: schedule.newsHours ?? 24 })}
      />
      {schedule.news && (
        <div className={css.inner}>
          <Feeds feeds={schedule.newsFeeds ?? []} onChange={(newsFeeds) => change({ newsFeeds })} />
          <Select
            showLabel
            label={t("From the last", "Za posledních")}
            value={String(schedule.newsHours ?? 12)}
            options={[...new Set([...hours, schedule.newsHours ?? 12])]
              .sort((left, right) => left - right)
              .map((count) => ({ value: String(count), label: hoursInWords(count) }))}
            onChange={(count) => change({ newsHours: Number(count) })}
          />
        </div>
      )}
      {(advanced || schedule.includeHistory) && (
        <Toggle
          label={t("Imported chats", "Importované chaty")}
          hint={t("What they say about the task is added.", "Přidá se, co se v nich píše o úkolu.")}
          checked={schedule.includeHistory ?? false}
          onChange={(includeHistory) => change({ includeHistory })}
        />
      )}
      {(sharesIdeas || schedule.includeIdeas) && (
        <Toggle
          label={t("Your ideas", "Vaše nápady")}
          hint={t("The list that you share in Plan › Ideas.", "Seznam, který sdílíte v Plánu › Nápady.")}
          checked={schedule.includeIdeas ?? false}
          onChange={(includeIdeas) => change({ includeIdeas })}
        />
      )}
      <Toggle
        label={t("Suggestions only", "Jen návrhy")}
        hint={t(
          "It looks at the last few days and suggests up to three things it could do. You start them with one click.",
          "Podívá se na poslední dny a navrhne až tři věci, které by mohl udělat. Spustíte je jedním kliknutím.",
        )}
        checked={schedule.suggest ?? false}
        onChange={(suggest) => change({ suggest })}
      />
    </Card>
  );
}

function End({ schedule, change }: PieceProps) {
  const label = t("Turns itself off", "Automaticky se vypne");
  const week = 7 * 86_400;
  const ends = typeof schedule.endAt === "number";
  const end = new Date((schedule.endAt ?? 0) * 1000);
  const day = today(end);
  const at = (day: string, time: string) => ({ endAt: Math.floor(new Date(`${day}T${time}`).getTime() / 1000) });
  return (
    <>
      <Toggle
        label={label}
        checked={ends}
        onChange={(on) => change({ endAt: on ? Math.floor(Date.now() / 1000) + week : null, endTime: undefined })}
      />
      {ends && (
        <div className={css.inner}>
          <span role="group" aria-label={label} className={css.group}>
            <Select
              label={t("Day", "Den")}
              value={day}
              options={includeDayOption(dayOptions(), day)}
              createOptions={parseDayOptions}
              onChange={(day) => change(at(day, clockOf(end)))}
            />
            <TimeField
              hideLabel
              label={t("Time", "Čas")}
              value={schedule.endTime ?? clockOf(end)}
              onChange={(time) => change(isTime(time) ? { ...at(day, time), endTime: undefined } : { endTime: time })}
            />
          </span>
        </div>
      )}
    </>
  );
}

export const ImmediateStartNote = ({ timing }: { timing: Parameters<typeof immediateStartInWords>[0] }) => {
  const words = immediateStartInWords(timing);
  return words && <li>{words}</li>;
};

const linesOf = (text: string) => text.split("\n");
const nameAfter = (prompt: string) => truncate(linesOf(prompt.trim())[0]!);
const tidy = (schedule: Schedule): Schedule => ({
  ...schedule,
  lastError: null, // refers to the schedule before this change
  name: schedule.name.trim() || nameAfter(schedule.prompt),
  watchUrls: schedule.watchUrls?.map((url) => url.trim()).filter(Boolean) ?? null,
});

/** Form for a schedule, which is saved as a whole. */
export function Editor({ schedule, draftKey }: { schedule: Schedule; draftKey: string }) {
  const isNew = draftKey !== schedule.id;
  const { draft: chosen, change, discard } = useUnsaved(draftKey, schedule, true);
  const advanced = useAdvanced();
  const [problem, setProblem] = useState<unknown>();
  const agents = useWorkspace(({ agents }) => agents);
  const rightsData = useWorkspace(selectRightsData);
  const { accounts } = rightsData;
  const agent = agents.find(({ id }) => id === chosen.agentId);
  const draft = withAccount(chosen, agent, rightsData);

  const leave = (continueTo = navigate) => {
    discard();
    continueTo("catalog", "scheduled");
  };
  const save = async () => {
    const continueTo = deferNavigation();
    setProblem(undefined);
    try {
      const saved = await saveSchedule(tidy(draft));
      if (schedule.lastResult !== "changed" && saved.lastResult === "changed") {
        notify(
          t(
            "Saved. It was just about to start, so nothing was started now.",
            "Uloženo. Rozvrh se právě spouštěl, takže se teď nic nespustilo.",
          ),
          { label: t("Run now", "Spustit teď"), run: () => startNow(saved.id) },
        );
      } else notify(t("Saved", "Uloženo"));
      leave(continueTo);
    } catch (failure) {
      setProblem(failure);
    }
  };
  const times = [draft.time, ...(draft.watch ? [draft.until ?? ""] : (draft.moreTimes ?? []))];
  const isReady = draft.prompt.trim() && agent && times.every(isTime) && draft.endTime === undefined;
  const actions: ReactNode = (
    <>
      <Button onPress={() => leave()}>{t("Cancel", "Zrušit")}</Button>
      <Button tone="main" disabled={!isReady} onPress={save}>
        {isNew ? t("Create the schedule", "Vytvořit rozvrh") : t("Save", "Uložit")}
      </Button>
    </>
  );

  return (
    <Page title={isNew ? t("New schedule", "Nový rozvrh") : schedule.name} actions={actions}>
      {problem !== undefined && <Problem problem={problem} />}
      {isNew && <PresetButtons hidden={Boolean(draft.prompt)} change={change} />}
      <RadioGroup
        label={t("When it runs", "Kdy se spouští")}
        value={draft.watch ? "watch" : "times"}
        options={[
          { value: "times", label: t("At set times", "V daný čas") },
          { value: "watch", label: t("Repeatedly", "Opakovaně") },
        ]}
        onChange={(kind) => change(kind === "watch" && !draft.until ? hourly : { watch: kind === "watch" })}
      />
      <Sentence schedule={draft} change={change} />
      {agents.length === 0 && (
        <Hire
          reason={t("Nobody works for you yet who could do this.", "Zatím pro vás nepracuje nikdo, kdo by to udělal.")}
          suitable={["Otto", "Theo", "Mila"]}
          onHired={(agentId) => change({ agentId })}
        />
      )}
      <div className={css.fields}>
        <TextArea
          hideLabel
          label={t("The task", "Úkol")}
          placeholder={
            draft.watch
              ? t("Tell me when there is a flat with a balcony.", "Řekni mi, až tam bude byt s balkonem.")
              : t(
                  "Look through yesterday's invoices and tell me what is missing.",
                  "Projdi včerejší faktury a řekni mi, co chybí.",
                )
          }
          rows={4}
          maxLength={8000}
          value={draft.prompt}
          onChange={(prompt) => change({ prompt })}
        />
        {draft.watch && (
          <TextArea
            label={t("Pages to watch, one address per line", "Hlídané stránky, na každém řádku jedna adresa")}
            hint={t(
              "Tavrel checks them itself and only wakes the agent when one has changed. Without pages, it wakes the agent every time.",
              "Tavrel je prohlíží sám a agenta vzbudí, jen když se některá změnila. Bez stránek ho budí pokaždé.",
            )}
            placeholder="example.org/jobs"
            rows={2}
            value={(draft.watchUrls ?? []).join("\n")}
            onChange={(text) => change({ watchUrls: linesOf(text) })}
          />
        )}
      </div>
      <ul className={css.notes}>
        <ImmediateStartNote timing={draft} />
        <li>{t("It only runs while Tavrel is open.", "Spouští se, jen když je Tavrel otevřený.")}</li>
      </ul>

      <Section title={t("What it's given", "Co dostane")}>
        <Extras schedule={draft} change={change} />
      </Section>
      <Section title={t("How it runs", "Jak poběží")}>
        <Card>
          <Toggle
            label={t("Starts without asking", "Spouští se bez ptaní")}
            checked={draft.autoApprove ?? false}
            onChange={(autoApprove) => change({ autoApprove })}
          />
          <Rights agent={agent} startsAutomatically={draft.autoApprove ?? false} changed={draft.scopeChanged} />
          <End schedule={draft} change={change} />
        </Card>
        <TextField
          label={t("Name", "Název")}
          maxLength={120}
          placeholder={nameAfter(draft.prompt)}
          value={draft.name}
          onChange={(name) => change({ name })}
        />
        {(advanced || draft.model || draft.effort || (draft.accountId && accounts.length > 1)) && (
          <div className={css.choices}>
            <ModelChoice
              accounts={accounts}
              chosen={draft}
              automatic={{ label: t("Same as its agent", "Stejně jako jeho agent") }}
              onChange={change}
            />
            <Select
              showLabel
              label={t("Effort", "Úsilí")}
              value={draft.effort ?? ""}
              options={effortOptions()}
              onChange={(effort) => change({ effort })}
            />
          </div>
        )}
      </Section>
      <footer className={css.foot}>{actions}</footer>
    </Page>
  );
}
