import { Ellipsis } from "lucide-react";
import { type KeyboardEvent, useCallback, useRef, useState } from "react";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import { IconButton } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Menu, Select } from "../../components/Menu";
import { Page, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { projectOption } from "../../components/options";
import { formatNumber, t } from "../../texts";
import { AddMenu } from "./AddMenu";
import { LibrarySelectionBar } from "./LibrarySelectionBar";
import type { FileToAdd } from "./addFiles";
import { useAgentRequests, useIsOpenToAgents } from "./agentRequests";
import { JobTile, useShownJobs } from "./JobTile";
import { MissingEngine } from "./MissingEngine";
import { type Library, isWorking, setAgentAccess } from "./media";
import { openCopy } from "./navigation";
import { Tile } from "./Tile";
import css from "./library.module.css";

const title = () => t("Photos and videos", "Fotky a videa");

/** Moves the focus from tile to tile with the arrow keys, also up and down. */
function handleArrowKeys(event: KeyboardEvent<HTMLElement>) {
  const tiles = [...event.currentTarget.querySelectorAll<HTMLElement>("[data-tile]")];
  const at = tiles.indexOf(document.activeElement as HTMLElement);
  if (at < 0) return;
  const below = tiles.findIndex((tile) => top(tile) > top(tiles[0]!) + 4);
  const across = below < 0 ? tiles.length : below;
  const to = {
    ArrowLeft: at - 1,
    ArrowRight: at + 1,
    ArrowUp: at - across,
    ArrowDown: at + across,
    Home: 0,
    End: tiles.length - 1,
  }[event.key];
  if (to === undefined || !tiles[to]) return;
  event.preventDefault();
  tiles[to].focus();
}

/** Returns the ids from one to the other, in that direction. */
function between(ids: readonly string[], from: string, to: string): string[] {
  const [first, last] = [ids.indexOf(from), ids.indexOf(to)];
  return first <= last ? ids.slice(Math.max(0, first), last + 1) : ids.slice(last, first + 1).reverse();
}

const top = (tile: HTMLElement) => tile.getBoundingClientRect().top;

interface Props {
  library: Library;
  project: string;
  chooseProject: (id: string) => void;
  onFiles: () => Promise<void>;
  onAdd: (files: FileToAdd[]) => void;
  adding?: { done: number; all: number };
  /** Reasons why files could not be added. */
  addProblems: string[];
}

export function Tiles({ library, project, chooseProject, onFiles, onAdd, adding, addProblems }: Props) {
  const { copies, jobs, problem, reload } = library;
  const projects = useWorkspace(({ projects }) => projects);
  const isOpenToAgents = useIsOpenToAgents(project);
  const agentRequests = useAgentRequests(project);
  const [selectedIds, setSelectedIds] = useState<string[]>([]);
  const [reachable, setReachable] = useState("");
  const grid = useRef<HTMLUListElement>(null);

  const selected = selectedIds.flatMap((id) => copies?.find((copy) => copy.id === id) ?? []);

  const [shownJobs, dismiss] = useShownJobs(jobs);
  const working = new Set(jobs.filter(isWorking).map(({ id }) => id));
  const shown = copies?.filter(({ mediaJobId }) => !working.has(mediaJobId ?? ""));
  const order = useRef<string[]>([]);
  order.current = shown?.map(({ id }) => id) ?? [];
  const toggleSelected = useCallback(
    (id: string, from?: boolean) =>
      setSelectedIds((all) => {
        if (from && all.length > 0) return [...new Set([...all, ...between(order.current, all.at(-1)!, id)])];
        return all.includes(id) ? all.filter((one) => one !== id) : [...all, id];
      }),
    [],
  );
  const add = <AddMenu project={project} onFiles={onFiles} onAdd={onAdd} />;
  if (problem && !shown)
    return (
      <Page title={title()}>
        <Problem problem={problem} onRetry={reload} />
      </Page>
    );
  if (!shown) return <BusyIndicator label={t("Looking for your photos…", "Hledají se vaše fotky…")} />;
  const choice = projects.length > 1 && (
    <Select
      label={t("Project", "Projekt")}
      value={project}
      options={projects.map(projectOption)}
      onChange={(id) => (setSelectedIds([]), chooseProject(id))}
    />
  );
  if (shown.length === 0 && shownJobs.length === 0 && addProblems.length === 0 && !adding)
    return (
      <EmptyState
        title={t("Drop photos and videos here", "Pusťte sem fotky a videa")}
        action={
          <>
            {choice}
            {add}
          </>
        }
      >
        {t("Straight from your phone, just as they are.", "Rovnou z telefonu, tak jak jsou.")}
      </EmptyState>
    );
  const tabStop = shown.some(({ id }) => id === reachable) ? reachable : shown[0]?.id;
  return (
    <div className={css.library}>
      <Page
        wide
        title={title()}
        lead={
          adding
            ? t("Adding {0} of {1}…", "Přidává se {0} z {1}…", formatNumber(adding.done + 1), formatNumber(adding.all))
            : t("Drop files anywhere to add them.", "Soubory přidáte tak, že je kamkoli pustíte.")
        }
        actions={
          <>
            {choice}
            {add}
            <Menu
              placement="bottom-end"
              items={[
                ...(agentRequests?.agent
                  ? [
                      {
                        label: t("Find poor and duplicate photos", "Najít nepovedené a duplicitní fotky"),
                        onChoose: agentRequests.askForCleanup,
                      },
                    ]
                  : []),
                {
                  label: t("Agents may use what is here", "Agenti smějí používat, co tu je"),
                  checked: isOpenToAgents,
                  onChoose: async () => {
                    await setAgentAccess(project, !isOpenToAgents);
                    await refreshWorkspace();
                  },
                },
              ]}
            >
              <IconButton icon={Ellipsis} label={t("More", "Další")} />
            </Menu>
          </>
        }
      >
        <div className={css.problems}>
          <MissingEngine />
          {addProblems.map((words) => (
            <Problem key={words} problem={words} />
          ))}
          {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
        </div>
        <ul
          ref={grid}
          role="list"
          className={css.tiles}
          data-marking={selected.length > 0 || undefined}
          onKeyDown={handleArrowKeys}
          onFocus={({ target }) => {
            const at = [...grid.current!.querySelectorAll("[data-tile]")].indexOf(target);
            if (at >= 0) setReachable(shown[at]!.id);
          }}
        >
          {shownJobs.map((job) => (
            <JobTile key={job.id} job={job} library={library} onDismiss={() => dismiss(job.id)} />
          ))}
          {shown.map((copy) => (
            <Tile
              key={copy.id}
              copy={copy}
              selectionNumber={selectedIds.includes(copy.id) ? selectedIds.indexOf(copy.id) + 1 : undefined}
              isSelecting={selected.length > 0}
              reachable={copy.id === tabStop}
              onOpen={openCopy}
              onSelect={toggleSelected}
            />
          ))}
        </ul>
      </Page>
      {selected.length > 0 && (
        <LibrarySelectionBar
          selected={selected}
          all={shown.length}
          library={library}
          onAll={() => setSelectedIds([...new Set([...selectedIds, ...order.current])])}
          onClear={() => setSelectedIds([])}
        />
      )}
    </div>
  );
}
