import {
  AppWindow,
  ArrowLeft,
  ArrowRight,
  Download,
  Ellipsis,
  FolderDown,
  Globe,
  MessageCircle,
  Plus,
  RotateCw,
  X,
} from "lucide-react";
import { type RefObject, useEffect, useRef, useState } from "react";
import { call } from "../../bridge/call";
import { listen } from "../../bridge/events";
import { useSteps } from "../../bridge/live";
import type { Agent, Task } from "../../bridge/records";
import { stopRun } from "../../bridge/runs";
import { useWholeRun } from "../../bridge/wholeRuns";
import { Symbol } from "../../design/Symbol";
import { Button, IconButton } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { TextField } from "../../parts/Field";
import { FileChip } from "../../parts/FileChip";
import { Menu } from "../../parts/Menu";
import { Working } from "../../parts/Progress";
import { notify, report } from "../../parts/Toast";
import { tell } from "../../parts/Told";
import { begin } from "../../parts/focus";
import { openFile, showFile } from "../../parts/madeFiles";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { Asked } from "./Asked";
import { Screen } from "./Screen";
import { type Tab, type Tabs, addressOf, pane, shownAddress, useTabs } from "./browser";
import css from "./browser.module.css";
import { useShown } from "./useShown";

interface Props {
  agent: Agent;
  /** The latest run of this chat. */
  run: Task | undefined;
  onGoOn: (run: Task) => unknown;
  onClose: () => void;
  /** Set in a narrow window, where the browser replaces the chat. */
  onChat?: () => void;
}

const mostTabs = 8;

/** Returns the URL of the page in the tab, empty for a blank tab. */
const webAddress = (tab?: Tab) => (tab && /^https?:/.test(tab.url) ? tab.url : "");

function Address({ url, agentId, field }: { url: string; agentId: string; field: RefObject<HTMLInputElement | null> }) {
  const [typed, setTyped] = useState<string>();
  const go = async () => {
    const text = typed?.trim();
    setTyped(undefined);
    field.current?.blur();
    if (text) await pane("navigate", agentId, { url: addressOf(text) });
  };
  return (
    <form className={css.address} onSubmit={(event) => (event.preventDefault(), void go().catch(report))}>
      <TextField
        quiet
        ref={field}
        label={t("Address, or what to search for", "Adresa, nebo co hledat")}
        placeholder={t("Address, or what to search for", "Adresa, nebo co hledat")}
        spellCheck={false}
        value={typed ?? shownAddress(url)}
        onChange={setTyped}
        // The first click selects the whole address. This keeps WebKit from placing the cursor in it afterwards.
        onMouseDown={(event) => {
          if (event.currentTarget === document.activeElement) return;
          event.preventDefault();
          event.currentTarget.focus();
        }}
        onFocus={(event) => event.currentTarget.select()}
        onBlur={() => setTyped(undefined)}
        onKeyDown={(event) => event.key === "Escape" && event.currentTarget.blur()}
      />
    </form>
  );
}

function TabRow({ tabs, agentId }: { tabs: Tab[]; agentId: string }) {
  const row = useRef<HTMLDivElement>(null);
  const front = tabs.find(({ active }) => active)?.id;
  useEffect(() => {
    row.current?.querySelector("[data-chosen]")?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [front]);
  if (tabs.length < 2) return null;
  return (
    <div ref={row} className={css.tabs}>
      {tabs.map(({ id, site, active }) => {
        const name = site === "about:blank" ? t("New tab", "Nová karta") : site;
        return (
          <span key={id} data-chosen={active || undefined}>
            <button
              type="button"
              aria-pressed={active}
              onClick={() => void pane("selectTab", agentId, { tab: id }).catch(report)}
            >
              <Globe aria-hidden />
              <span>{name}</span>
            </button>
            <IconButton
              size="small"
              icon={X}
              label={t("Close {0}", "Zavřít {0}", name)}
              onPress={() => pane("closeTab", agentId, { tab: id })}
            />
          </span>
        );
      })}
    </div>
  );
}

function Missing({ agent }: { agent: Agent }) {
  return (
    <Empty
      title={t("{0} needs Chromium for web pages", "{0} potřebuje pro webové stránky Chromium", agent.name)}
      action={
        <Button
          tone="main"
          icon={Download}
          onPress={() => call("browser_action", { action: "install", payload: { agentId: agent.id } })}
        >
          {t("Install Chromium", "Nainstalovat Chromium")}
        </Button>
      }
    >
      {t(
        "It's a free browser (81 MB). A terminal opens and asks for your password; then the page appears here by itself.",
        "Je to bezplatný prohlížeč, 81 MB. Otevře se terminál a zeptá se na vaše heslo; stránka se tu pak objeví sama.",
      )}
    </Empty>
  );
}

const idle = { id: "", activity: [], plan: [] } as unknown as Task;

/** Status line that tells whether the agent or the user controls the page. Its actions are in the chat, too. */
function Foot({ agent, run, onGoOn }: Pick<Props, "agent" | "run" | "onGoOn">) {
  const [download, setDownload] = useState<string>();
  const { activity } = useSteps(useWholeRun(run ?? idle));
  const used = activity.some(({ browser }) => browser);
  const works = run?.status === "running" && used;
  useEffect(
    () =>
      listen("quarn:browser-download", ({ agentId, path }) => {
        if (agentId !== agent.id) return;
        if (path) setDownload(path);
        else notify(t("The download didn't finish", "Stahování se nedokončilo"));
      }),
    [agent.id],
  );
  useEffect(() => {
    if (works) setDownload(undefined);
  }, [works]);
  return (
    <footer className={css.foot} data-works={works || undefined}>
      {works && <Symbol size={18} working />}
      <p role="status">
        {works
          ? t("{0} is working on this page", "{0} pracuje na této stránce", agent.name)
          : run?.status === "cancelled" && used
            ? t("{0} has stopped. The page is yours.", "{0}: práce zastavena. Stránka je vaše.", agent.name)
            : t("The page is yours.", "Stránka je vaše.")}
      </p>
      {download && (
        <FileChip
          path={download}
          onOpen={() => openFile(download)}
          onShow={() => showFile(download)}
          onRemove={() => setDownload(undefined)}
        />
      )}
      {works && (
        <Button size="small" onPress={() => stopRun(run.id)}>
          {t("Take over", "Převzít")}
        </Button>
      )}
      {run && used && run.status !== "running" && (
        <Button size="small" tone={run.status === "completed" ? "normal" : "agent"} onPress={() => onGoOn(run)}>
          {t("Let {0} continue", "Ať {0} pokračuje", agent.name)}
        </Button>
      )}
    </footer>
  );
}

/** The browser of an agent, beside its chat. */
export function Browser({ agent, run, onGoOn, onClose, onChat }: Props) {
  const agentId = agent.id;
  const page = useRef<HTMLDivElement>(null);
  const address = useRef<HTMLInputElement>(null);
  const shown = useShown(agentId, page);
  const state: Tabs = useTabs(agentId) ?? { tabs: [], known: true };
  const { tabs, ways, question } = state;
  const front = tabs.find(({ active }) => active);
  const ended = shown.phase === "open" && tabs.length === 0;
  const stands = shown.phase === "open" || shown.phase === "opening";
  const full = tabs.length >= mostTabs;

  const act = (action: string, more?: object) => pane(action, agentId, more);
  const shortcuts: Record<string, () => unknown> = {
    F6: () => address.current?.focus(),
    "Mod+L": () => address.current?.focus(),
    F5: () => act("reload"),
    "Mod+R": () => act("reload"),
    "Alt+ArrowLeft": () => act("back"),
    "Alt+ArrowRight": () => act("forward"),
    "Mod+T": () => act("newTab"),
    "Mod+W": () => (tabs.length > 1 ? act("closeTab", { tab: front!.id }) : undefined),
  };
  const press = (keys: string) => {
    const outcome = shortcuts[keys]?.();
    if (outcome instanceof Promise) outcome.catch(report);
    return keys in shortcuts;
  };

  const name = t("Browser of {0}", "Prohlížeč: {0}", agent.name);
  useEffect(() => {
    if (onChat) begin(); // moves the focus here, since the button is hidden with the chat
    tell(name);
  }, []);
  return (
    <section className={css.browser} aria-label={name}>
      <header className={css.head}>
        {onChat && <IconButton icon={MessageCircle} label={t("Back to the chat", "Zpět do chatu")} onPress={onChat} />}
        {stands ? (
          <>
            <IconButton icon={ArrowLeft} label={t("Back", "Zpět")} disabled={!ways?.back} onPress={() => act("back")} />
            <IconButton
              icon={ArrowRight}
              label={t("Forward", "Vpřed")}
              disabled={!ways?.forward}
              onPress={() => act("forward")}
            />
            <IconButton icon={RotateCw} label={t("Reload", "Načíst znovu")} onPress={() => act("reload")} />
            <Address url={front?.url ?? ""} agentId={agentId} field={address} />
            <Menu
              placement="bottom-end"
              items={[
                {
                  label: t("New tab", "Nová karta"),
                  icon: Plus,
                  disabled: full,
                  hint: full
                    ? t("At most 8 tabs; close one first.", "Nejvýš 8 karet; nejdřív jednu zavřete.")
                    : undefined,
                  onChoose: () => act("newTab"),
                },
                {
                  label: t("Downloads", "Stažené soubory"),
                  icon: FolderDown,
                  onChoose: () => call("browser_downloads", { action: "open", payload: {} }),
                },
                {
                  label: t("Open in a window", "Otevřít v okně"),
                  hint: t("With sign-ins of its own", "S vlastními přihlášeními"),
                  icon: AppWindow,
                  onChoose: () =>
                    call("browser_action", { action: "open", payload: { agentId, url: webAddress(front) } }),
                },
              ]}
            >
              <IconButton icon={Ellipsis} label={t("More for the browser", "Další možnosti prohlížeče")} />
            </Menu>
          </>
        ) : (
          <h2>{t("Browser", "Prohlížeč")}</h2>
        )}
        {!onChat && <IconButton icon={X} label={t("Close the browser", "Zavřít prohlížeč")} onPress={onClose} />}
      </header>
      <TabRow tabs={tabs} agentId={agentId} />
      <div ref={page} className={css.page}>
        {shown.phase === "open" && !ended && (
          <Screen agentId={agentId} label={t("Page: {0}", "Stránka: {0}", front?.site ?? "")} onShortcut={press} />
        )}
        {shown.phase === "opening" && <Working label={t("Opening the browser…", "Otevírá se prohlížeč…")} />}
        {shown.phase === "missing" && <Missing agent={agent} />}
        {(shown.phase === "failed" || ended) && (
          <Empty
            title={t("The browser is not open", "Prohlížeč není otevřený")}
            action={
              <Button tone="main" onPress={shown.again}>
                {t("Try again", "Zkusit znovu")}
              </Button>
            }
          >
            {shown.phase === "failed" && explain(shown.problem)}
          </Empty>
        )}
        {question && <Asked key={question.id} agentId={agentId} question={question} />}
      </div>
      {stands && <Foot agent={agent} run={run} onGoOn={onGoOn} />}
    </section>
  );
}
