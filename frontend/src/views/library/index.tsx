import { Clapperboard, Crop, Ellipsis, Image, LayoutGrid, Plus, Trash2, X } from "lucide-react";
import { type KeyboardEvent, useCallback, useEffect, useRef, useState } from "react";
import { keepUnsaved } from "../../bridge/drafts";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import type { ViewProps } from "../../frame/pages";
import { Button, IconButton } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { Menu, Select } from "../../parts/Menu";
import { Page, Problem } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { Remove } from "../../parts/Remove";
import { counted, formatNumber, t } from "../../texts";
import { useAdding } from "./adding";
import { type Draft, type Kind, draftOf, kindOf, kinds, mostSources } from "./draft";
import { Editor } from "./Editor";
import {
  type Copy,
  type Job,
  type Library as Contents,
  isWorking,
  jobFor,
  letAgentsUse,
  removeCopy,
  useLibrary,
} from "./media";
import { openCopy, openEditor, remember, remembered } from "./places";
import { JobTile, Tile } from "./Tile";
import css from "./library.module.css";

/** The project whose library is shown: the last one that was chosen, or the only one. */
function useProject(): [project: string, choose: (id: string) => void] {
  const projects = useWorkspace(({ projects }) => projects);
  const [chosen, setChosen] = useState(() => remembered("project"));
  const choose = useCallback((id: string) => (remember("project", id), setChosen(id)), []);
  return [(projects.find(({ id }) => id === chosen) ?? projects[0])?.id ?? "", choose];
}

/** What can become of the marked ones; the first is what most people want. */
function waysOf(copies: readonly Copy[]): { kind: Kind; icon: typeof Crop; label: string }[] {
  const photos = copies.filter(({ type }) => type === "image").length;
  const videos = copies.length - photos;
  const fits = copies.length <= mostSources;
  return [
    fits && copies.length > 1 && { kind: "video" as const, icon: Clapperboard, label: t("One video", "Jedno video") },
    fits && videos === 0 && { kind: "photos" as const, icon: Crop, label: t("Formats", "Formáty") },
    videos === 0 &&
      photos > 1 &&
      photos < 10 && { kind: "collage" as const, icon: LayoutGrid, label: t("Collage", "Koláž") },
    videos === 1 && photos === 0 && { kind: "cover" as const, icon: Image, label: t("Cover", "Obálka") },
  ].filter((way) => way !== false);
}

interface TilesProps {
  library: Contents;
  project: string;
  chooseProject: (id: string) => void;
  onAdd: () => Promise<void>;
  adding?: { done: number; all: number };
  /** Why files could not be added. */
  leftOut: string[];
}

function Tiles({ library, project, chooseProject, onAdd, adding, leftOut }: TilesProps) {
  const { copies, jobs, problem, reload, make } = library;
  const projects = useWorkspace(({ projects }) => projects);
  const isOpenToAgents = useWorkspace(
    ({ settings }) => settings.find(({ id }) => id === `promotion-media:${project}`)?.enabled !== false,
  );
  const [marks, setMarks] = useState<string[]>([]);
  const [putAway, setPutAway] = useState(() => remembered("put-away").split(" "));
  const [removing, setRemoving] = useState(false);
  const [reachable, setReachable] = useState("");
  const grid = useRef<HTMLUListElement>(null);

  const mark = useCallback(
    (id: string) => setMarks((all) => (all.includes(id) ? all.filter((one) => one !== id) : [...all, id])),
    [],
  );
  const marked = marks.flatMap((id) => copies?.find((copy) => copy.id === id) ?? []);
  useEffect(() => {
    if (marks.length === 0) return;
    const escape = (event: globalThis.KeyboardEvent) => {
      if (event.key === "Escape" && !event.defaultPrevented && !document.querySelector("dialog[open]")) setMarks([]);
    };
    document.addEventListener("keydown", escape);
    return () => document.removeEventListener("keydown", escape);
  }, [marks.length > 0]);

  const hide = (id: string) => {
    // Only the latest ones are listed, so no more of them need to be known.
    const all = [id, ...putAway].slice(0, 40);
    remember("put-away", all.join(" "));
    setPutAway(all);
  };
  const shownJobs = jobs.filter(
    (job) =>
      isWorking(job) ||
      (job.status === "failed" && !putAway.includes(job.id) && jobFor(jobs, job as Required<Job>) === job),
  );
  const working = new Set(jobs.filter(isWorking).map(({ id }) => id));
  const shown = copies?.filter(({ mediaJobId }) => !working.has(mediaJobId ?? ""));
  const piecesOf = ({ sources = [] }: Job) => sources.flatMap((id) => copies?.find((copy) => copy.id === id) ?? []);
  const openJob = (job: Job) => {
    const pieces = piecesOf(job);
    const kind = kindOf(job, pieces);
    if (pieces.length === 0) return;
    keepUnsaved(`library/${kind}/${pieces.map(({ id }) => id).join("/")}`, draftOf(kind, job) satisfies Draft);
    openEditor(kind, job.sources!);
  };
  const again = async (job: Job) => {
    await make({ sources: job.sources ?? [], formats: job.formats ?? [], options: job.options ?? {} });
    hide(job.id);
  };

  const steer = (event: KeyboardEvent) => {
    const tiles = [...grid.current!.querySelectorAll<HTMLElement>("[data-tile]")];
    const at = tiles.indexOf(document.activeElement as HTMLElement);
    if (at < 0) return;
    const next = tiles.findIndex(
      (tile) => tile.getBoundingClientRect().top > tiles[0]!.getBoundingClientRect().top + 4,
    );
    const across = next < 0 ? tiles.length : next;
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
  };

  const add = (
    <Button tone="main" icon={Plus} onPress={onAdd}>
      {t("Add", "Přidat")}
    </Button>
  );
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
      options={projects.map(({ id, name }) => ({ value: id, label: name }))}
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
        {t("Just as they come from the phone.", "Tak, jak jsou v telefonu.")}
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
            <JobTile
              key={job.id}
              job={job}
              pieces={piecesOf(job)}
              onOpen={() => openJob(job)}
              onAgain={() => again(job)}
              onPutAway={() => hide(job.id)}
            />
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
        <div role="toolbar" aria-label={t("What to do with the marked ones", "Co s označenými")} className={css.bar}>
          <span>
            {counted(marked.length, ["{0} marked", "{0} marked"], ["{0} označená", "{0} označené", "{0} označených"])}
          </span>
          {waysOf(marked).map(({ kind, icon, label }, index) => (
            <Button
              key={kind}
              icon={icon}
              tone={index === 0 ? "main" : "normal"}
              onPress={() =>
                openEditor(
                  kind,
                  marked.map(({ id }) => id),
                )
              }
            >
              {label}
            </Button>
          ))}
          <IconButton icon={Trash2} label={t("Remove", "Odebrat")} onPress={() => setRemoving(true)} />
          <IconButton
            icon={X}
            label={t("Unmark all", "Zrušit označení")}
            shortcut="Escape"
            onPress={() => setMarks([])}
          />
        </div>
      )}
      {removing && (
        <Remove
          name={counted(marked.length, ["{0} file", "{0} files"], ["{0} soubor", "{0} soubory", "{0} souborů"])}
          lead={t(
            "Only what is in this library goes. Your own files stay where they are.",
            "Odebere se jen to, co je v této knihovně. Vaše vlastní soubory zůstanou, kde jsou.",
          )}
          onRemove={async () => {
            try {
              for (const { id } of marked) await removeCopy(id);
            } finally {
              await reload();
            }
          }}
          onClose={() => setRemoving(false)}
        />
      )}
    </div>
  );
}

const title = () => t("Photos and videos", "Fotky a videa");

export default function Library({ rest: [what = "", ...ids] }: ViewProps) {
  const [project, chooseProject] = useProject();
  const library = useLibrary(project);
  const { adding, leftOut, over, choose } = useAdding(project, (home) => {
    chooseProject(home);
    void library.reload();
  });
  const pieces = ids.flatMap((id) => library.copies?.find((copy) => copy.id === id) ?? []);
  const isEditing = kinds.includes(what) && ids.length > 0;
  return (
    <div className={css.place} data-over={over || undefined}>
      {isEditing && !library.copies ? null : isEditing && pieces.length > 0 ? (
        <Editor key={`${what}/${ids.join("/")}`} kind={what as Kind} pieces={pieces} library={library} />
      ) : (
        <Tiles
          library={library}
          project={project}
          chooseProject={chooseProject}
          onAdd={choose}
          adding={adding}
          leftOut={leftOut}
        />
      )}
    </div>
  );
}
