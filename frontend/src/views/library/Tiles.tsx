import { Ellipsis } from "lucide-react";
import { type KeyboardEvent, useCallback, useRef, useState } from "react";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import { IconButton } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { Menu, Select } from "../../parts/Menu";
import { Page, Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { projectOption } from "../../parts/options";
import { formatNumber, t } from "../../texts";
import { Add } from "./Add";
import { Bar } from "./Bar";
import type { Given } from "./adding";
import { useAsking, useIsOpenToAgents } from "./asking";
import { JobTile, useShownJobs } from "./JobTile";
import { MissingEngine } from "./MissingEngine";
import { type Library, isWorking, letAgentsUse } from "./media";
import { openCopy } from "./places";
import { Tile } from "./Tile";
import css from "./library.module.css";

const title = () => t("Photos and videos", "Fotky a videa");

/** Moves the focus from tile to tile with the arrow keys, also up and down. */
function steer(event: KeyboardEvent<HTMLElement>) {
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
  onAdd: (files: Given[]) => void;
  adding?: { done: number; all: number };
  /** Reasons why files could not be added. */
  leftOut: string[];
}

export function Tiles({ library, project, chooseProject, onFiles, onAdd, adding, leftOut }: Props) {
  const { copies, jobs, problem, reload } = library;
  const projects = useWorkspace(({ projects }) => projects);
  const isOpenToAgents = useIsOpenToAgents(project);
  const asking = useAsking(project);
  const [marks, setMarks] = useState<string[]>([]);
  const [reachable, setReachable] = useState("");
  const grid = useRef<HTMLUListElement>(null);

  const marked = marks.flatMap((id) => copies?.find((copy) => copy.id === id) ?? []);

  const [shownJobs, putAway] = useShownJobs(jobs);
  const working = new Set(jobs.filter(isWorking).map(({ id }) => id));
  const shown = copies?.filter(({ mediaJobId }) => !working.has(mediaJobId ?? ""));
  const order = useRef<string[]>([]);
  order.current = shown?.map(({ id }) => id) ?? [];
  const mark = useCallback(
    (id: string, from?: boolean) =>
      setMarks((all) => {
        if (from && all.length > 0) return [...new Set([...all, ...between(order.current, all.at(-1)!, id)])];
        return all.includes(id) ? all.filter((one) => one !== id) : [...all, id];
      }),
    [],
  );
  const add = <Add project={project} onFiles={onFiles} onAdd={onAdd} />;
  if (problem && !shown)
    return (
      <Page title={title()}>
        <Problem problem={problem} onRetry={reload} />
      </Page>
    );
  if (!shown) return <Working label={t("Looking for your photos…", "Hledají se vaše fotky…")} />;
  const choice = projects.length > 1 && (
    <Select
      label={t("Project", "Projekt")}
      value={project}
      options={projects.map(projectOption)}
      onChange={(id) => (setMarks([]), chooseProject(id))}
    />
  );
  if (shown.length === 0 && shownJobs.length === 0 && leftOut.length === 0 && !adding)
    return (
      <Empty
        title={t("Drop photos and videos here", "Pusťte sem fotky a videa")}
        action={
          <>
            {choice}
            {add}
          </>
        }
      >
        {t("Straight from your phone, just as they are.", "Rovnou z telefonu, tak jak jsou.")}
      </Empty>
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
                ...(asking?.agent
                  ? [
                      {
                        label: t("Find poor and duplicate photos", "Najít nepovedené a duplicitní fotky"),
                        onChoose: asking.forCheck,
                      },
                    ]
                  : []),
                {
                  label: t("Agents may use what is here", "Agenti smějí používat, co tu je"),
                  checked: isOpenToAgents,
                  onChoose: async () => {
                    await letAgentsUse(project, !isOpenToAgents);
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
          {leftOut.map((words) => (
            <Problem key={words} problem={words} />
          ))}
          {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
        </div>
        <ul
          ref={grid}
          role="list"
          className={css.tiles}
          data-marking={marked.length > 0 || undefined}
          onKeyDown={steer}
          onFocus={({ target }) => {
            const at = [...grid.current!.querySelectorAll("[data-tile]")].indexOf(target);
            if (at >= 0) setReachable(shown[at]!.id);
          }}
        >
          {shownJobs.map((job) => (
            <JobTile key={job.id} job={job} library={library} onPutAway={() => putAway(job.id)} />
          ))}
          {shown.map((copy) => (
            <Tile
              key={copy.id}
              copy={copy}
              mark={marks.includes(copy.id) ? marks.indexOf(copy.id) + 1 : undefined}
              marking={marked.length > 0}
              reachable={copy.id === tabStop}
              onOpen={openCopy}
              onMark={mark}
            />
          ))}
        </ul>
      </Page>
      {marked.length > 0 && (
        <Bar
          marked={marked}
          all={shown.length}
          library={library}
          onAll={() => setMarks([...new Set([...marks, ...order.current])])}
          onClear={() => setMarks([])}
        />
      )}
    </div>
  );
}
