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
import { BrandSymbol } from "../../design/BrandSymbol";
import { Button, IconButton } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { TextField } from "../../components/Field";
import { FileChip } from "../../components/FileChip";
import { Menu } from "../../components/Menu";
import { BusyIndicator } from "../../components/Progress";
import { notify, report } from "../../components/Toast";
import { announce } from "../../components/Announcer";
import { focusPageStart } from "../../components/focus";
import { openFile, revealFile } from "../../components/outputFiles";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { PageQuestion } from "./PageQuestion";
import { Screen } from "./Screen";
import { type Tab, type Tabs, toUrl, browserAction, displayUrl, useTabs } from "./browser";
import css from "./browser.module.css";
import { useBrowserSession } from "./useBrowserSession";

interface Props {
  agent: Agent;
  /** The latest run of this chat. */
  run: Task | undefined;
  onContinue: (run: Task) => unknown;
  onClose: () => void;
  /** Set in a narrow window, where the browser replaces the chat. */
  onChat?: () => void;
}

const maxTabs = 8;

/** Returns the URL of the page in the tab, empty for a blank tab. */
const webAddress = (tab?: Tab) => (tab && /^https?:/.test(tab.url) ? tab.url : "");

function AddressBar({
  url,
  agentId,
  field,
}: {
  url: string;
  agentId: string;
  field: RefObject<HTMLInputElement | null>;
}) {
  const [typed, setTyped] = useState<string>();
  const openTyped = async () => {
    const text = typed?.trim();
    setTyped(undefined);
    field.current?.blur();
    if (text) await browserAction("navigate", agentId, { url: toUrl(text) });
  };
  return (
    <form className={css.address} onSubmit={(event) => (event.preventDefault(), void openTyped().catch(report))}>
      <TextField
        hideLabel
        ref={field}
        label={t("Address, or what to search for", "Adresa, nebo co hledat")}
        placeholder={t("Address, or what to search for", "Adresa, nebo co hledat")}
        spellCheck={false}
        value={typed ?? displayUrl(url)}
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
  const activeTab = tabs.find(({ active }) => active)?.id;
  useEffect(() => {
    row.current?.querySelector("[data-chosen]")?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [activeTab]);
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
              onClick={() => void browserAction("selectTab", agentId, { tab: id }).catch(report)}
            >
              <Globe aria-hidden />
              <span>{name}</span>
            </button>
            <IconButton
              size="small"
              icon={X}
              label={t("Close {0}", "Zavřít {0}", name)}
              onPress={() => browserAction("closeTab", agentId, { tab: id })}
            />
          </span>
        );
      })}
    </div>
  );
}

function MissingBrowser({ agent }: { agent: Agent }) {
  return (
    <EmptyState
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
    </EmptyState>
  );
}

const noRun = { id: "", activity: [], plan: [] } as unknown as Task;

/** Status line that tells whether the agent or the user controls the page. Its actions are in the chat, too. */
function BrowserStatus({ agent, run, onContinue }: Pick<Props, "agent" | "run" | "onContinue">) {
  const [download, setDownload] = useState<string>();
  const { activity } = useSteps(useWholeRun(run ?? noRun));
  const hasUsedBrowser = activity.some(({ browser }) => browser);
  const isWorking = run?.status === "running" && hasUsedBrowser;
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
    if (isWorking) setDownload(undefined);
  }, [isWorking]);
  return (
    <footer className={css.foot} data-works={isWorking || undefined}>
      {isWorking && <BrandSymbol size={18} working />}
      <p role="status">
        {isWorking
          ? t("{0} is working on this page", "{0} pracuje na této stránce", agent.name)
          : run?.status === "cancelled" && hasUsedBrowser
            ? t("{0} has stopped. The page is yours.", "{0}: práce zastavena. Stránka je vaše.", agent.name)
            : t("The page is yours.", "Stránka je vaše.")}
      </p>
      {download && (
        <FileChip
          path={download}
          onOpen={() => openFile(download)}
          onShow={() => revealFile(download)}
          onRemove={() => setDownload(undefined)}
        />
      )}
      {isWorking && (
        <Button size="small" onPress={() => stopRun(run.id)}>
          {t("Take over", "Převzít")}
        </Button>
      )}
      {run && hasUsedBrowser && run.status !== "running" && (
        <Button size="small" tone={run.status === "completed" ? "normal" : "agent"} onPress={() => onContinue(run)}>
          {t("Let {0} continue", "Ať {0} pokračuje", agent.name)}
        </Button>
      )}
    </footer>
  );
}

/** The browser of an agent, beside its chat. */
export function Browser({ agent, run, onContinue, onClose, onChat }: Props) {
  const agentId = agent.id;
  const page = useRef<HTMLDivElement>(null);
  const address = useRef<HTMLInputElement>(null);
  const browser = useBrowserSession(agentId, page);
  const state: Tabs = useTabs(agentId) ?? { tabs: [], known: true };
  const { tabs, ways, question } = state;
  const activeTab = tabs.find(({ active }) => active);
  const isClosed = browser.phase === "open" && tabs.length === 0;
  const isOpen = browser.phase === "open" || browser.phase === "opening";
  const full = tabs.length >= maxTabs;

  const act = (action: string, more?: object) => browserAction(action, agentId, more);
  const shortcuts: Record<string, () => unknown> = {
    F6: () => address.current?.focus(),
    "Mod+L": () => address.current?.focus(),
    F5: () => act("reload"),
    "Mod+R": () => act("reload"),
    "Alt+ArrowLeft": () => act("back"),
    "Alt+ArrowRight": () => act("forward"),
    "Mod+T": () => act("newTab"),
    "Mod+W": () => (tabs.length > 1 ? act("closeTab", { tab: activeTab!.id }) : undefined),
  };
  const handleShortcut = (keys: string) => {
    const outcome = shortcuts[keys]?.();
    if (outcome instanceof Promise) outcome.catch(report);
    return keys in shortcuts;
  };

  const name = t("Browser of {0}", "Prohlížeč: {0}", agent.name);
  useEffect(() => {
    if (onChat) focusPageStart(); // moves the focus here, since the button is hidden with the chat
    announce(name);
  }, []);
  return (
    <section className={css.browser} aria-label={name}>
      <header className={css.head}>
        {onChat && <IconButton icon={MessageCircle} label={t("Back to the chat", "Zpět do chatu")} onPress={onChat} />}
        {isOpen ? (
          <>
            <IconButton icon={ArrowLeft} label={t("Back", "Zpět")} disabled={!ways?.back} onPress={() => act("back")} />
            <IconButton
              icon={ArrowRight}
              label={t("Forward", "Vpřed")}
              disabled={!ways?.forward}
              onPress={() => act("forward")}
            />
            <IconButton icon={RotateCw} label={t("Reload", "Načíst znovu")} onPress={() => act("reload")} />
            <AddressBar url={activeTab?.url ?? ""} agentId={agentId} field={address} />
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
                    call("browser_action", { action: "open", payload: { agentId, url: webAddress(activeTab) } }),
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
        {browser.phase === "open" && !isClosed && (
          <Screen
            agentId={agentId}
            label={t("Page: {0}", "Stránka: {0}", activeTab?.site ?? "")}
            onShortcut={handleShortcut}
          />
        )}
        {browser.phase === "opening" && <BusyIndicator label={t("Opening the browser…", "Otevírá se prohlížeč…")} />}
        {browser.phase === "missing" && <MissingBrowser agent={agent} />}
        {(browser.phase === "failed" || isClosed) && (
          <EmptyState
            title={t("The browser is not open", "Prohlížeč není otevřený")}
            action={
              <Button tone="main" onPress={browser.retry}>
                {t("Try again", "Zkusit znovu")}
              </Button>
            }
          >
            {browser.phase === "failed" && explain(browser.problem)}
          </EmptyState>
        )}
        {question && <PageQuestion key={question.id} agentId={agentId} question={question} />}
      </div>
      {isOpen && <BrowserStatus agent={agent} run={run} onContinue={onContinue} />}
    </section>
  );
}
