import { Clapperboard, Crop, Download, Ellipsis, LayoutGrid, Trash2 } from "lucide-react";
import { useState } from "react";
import { useUnsaved } from "../../bridge/drafts";
import { Button, IconButton } from "../../parts/Button";
import { Menu } from "../../parts/Menu";
import { Problem } from "../../parts/Page";
import { PaneHead } from "../../parts/Pane";
import { Progress } from "../../parts/Progress";
import { Status } from "../../parts/Status";
import { notify } from "../../parts/Toast";
import { useAttempt } from "../../parts/useAttempt";
import { counted, formatNumber, t } from "../../texts";
import { Choices } from "./Choices";
import {
  type Draft,
  type Kind,
  areLongEnough,
  clock,
  firstDraft,
  hasEmoji,
  lengthOf,
  orderOf,
  partOf,
  secondsOf,
} from "./draft";
import {
  type Copy,
  type Job,
  type Library,
  type Order,
  isWorking,
  jobFor,
  removeCopy,
  saveCopy,
  stopJob,
  useLengths,
} from "./media";
import { LayoutChoice } from "./LayoutChoice";
import { useMaker } from "./makers";
import { Pieces } from "./Pieces";
import { openAll } from "./places";
import { Result, Stage } from "./Stage";
import { MomentStrip, Strip } from "./Strip";
import css from "./editor.module.css";

export async function save(copy: Copy) {
  const path = await saveCopy(copy.id);
  if (path) notify(t("Saved as {0}", "Uloženo jako {0}", path.split("/").pop()!));
}

const inSeconds = (seconds: number) =>
  counted(Math.round(seconds), ["{0} second", "{0} seconds"], ["{0} sekunda", "{0} sekundy", "{0} sekund"]);

/** "2 clips and a photo" as numbers of each. */
function countsOf(pieces: readonly Copy[]): string {
  const clips = pieces.filter(({ type }) => type === "video").length;
  const photos = pieces.length - clips;
  return [
    clips > 0 && counted(clips, ["{0} clip", "{0} clips"], ["{0} klip", "{0} klipy", "{0} klipů"]),
    photos > 0 && counted(photos, ["{0} photo", "{0} photos"], ["{0} fotka", "{0} fotky", "{0} fotek"]),
  ]
    .filter(Boolean)
    .join(", ");
}

/** How many files come of it. */
export const resultsOf = ({ sources = [], formats = [], options = {} }: Partial<Order>) =>
  formats.length *
  (options.carousel?.slices ?? (options.collage || options.cover || options.slideshow ? 1 : sources.length || 1));

/** What has become of it so far: with several results the bar counts them, else it only moves. */
export function Making({ job }: { job: Job }) {
  const count = resultsOf(job);
  const done = Math.floor((job.progress * count) / 100);
  const label =
    done > 0 && count > 1
      ? t("{0} of {1} ready", "Hotovo {0} z {1}", formatNumber(done), formatNumber(count))
      : t("Being made…", "Vyrábí se…");
  return (
    <>
      <Status>{job.cancelRequested ? t("Stopping…", "Zastavuje se…") : label}</Status>
      <Progress label={label} value={job.progress > 1 ? job.progress / 100 : undefined} />
    </>
  );
}

interface Props {
  kind: Kind;
  pieces: Copy[];
  library: Library;
}

export function Editor({ kind, pieces: given, library }: Props) {
  const place = `library/${kind}/${given.map(({ id }) => id).join("/")}`;
  const first = firstDraft(
    kind,
    given.map(({ id }) => id),
  );
  // What was made in a shape is looked at in that shape.
  const made = given.length === 1 && given[0]!.mediaJobId ? given[0]! : undefined;
  if (made?.format) Object.assign(first, { shapes: [made.format], seen: made.format });
  const { draft, changes, change: keep } = useUnsaved<Draft>(place, first);
  const pieces = draft.sources.flatMap((id) => given.find((copy) => copy.id === id) ?? []);
  const lengths = useLengths(pieces);

  const [current, setCurrent] = useState(0);
  const [playing, setPlaying] = useState(false);
  const { busy, problem, attempt } = useAttempt();
  const piece = pieces[current] ?? pieces[0]!;
  const maker = useMaker(made);

  const change = (more: Partial<Draft>) => {
    if (!("seen" in more && Object.keys(more).length === 1)) setPlaying(false);
    keep(more);
  };
  const order = orderOf(kind, draft, pieces, lengths ?? {});
  const job = lengths && jobFor(library.jobs, order);
  const outputs = job?.status === "ready" ? (job.outputs ?? []) : [];
  const all = made && Object.keys(changes).length === 0 ? [made] : (library.copies ?? []);
  const results =
    all === library.copies ? all.filter(({ id }) => outputs.some((output) => output.id === id)).toReversed() : all;
  const inShape = results.filter(({ format }) => format === draft.seen);
  const shown = inShape.length > 0 ? inShape : results;
  const result = shown[Math.min(current, shown.length - 1)];

  const isOneVideo = kind === "video" && pieces.length === 1 && piece.type === "video";
  const isSequence = kind === "video" && !isOneVideo;
  const length = lengths?.[piece.id] ?? 0;
  const part = isOneVideo && length ? partOf(draft, length) : undefined;
  const isReady = lengths !== undefined && !hasEmoji(draft.title);
  const works = job !== undefined && isWorking(job);

  const count = resultsOf(order);
  const makeLabel = {
    video:
      count === 1
        ? t("Make the video", "Vyrobit video")
        : counted(
            count,
            ["Make {0} video", "Make {0} videos"],
            ["Vyrobit {0} video", "Vyrobit {0} videa", "Vyrobit {0} videí"],
          ),
    photos:
      count === 1
        ? t("Make the picture", "Vyrobit obrázek")
        : counted(
            count,
            ["Make {0} picture", "Make {0} pictures"],
            ["Vyrobit {0} obrázek", "Vyrobit {0} obrázky", "Vyrobit {0} obrázků"],
          ),
    collage: t("Make the collage", "Vyrobit koláž"),
    cover: t("Make the cover", "Vyrobit obálku"),
  }[kind];
  const make = () => {
    setPlaying(false);
    return attempt(() => library.make(order));
  };

  const title = {
    video: isSequence ? t("New video", "Nové video") : t("Video", "Video"),
    photos: pieces.length > 1 ? t("Photos", "Fotky") : t("Photo", "Fotka"),
    collage: t("Collage", "Koláž"),
    cover: t("Cover", "Obálka"),
  }[kind];
  const detail = () => {
    if (maker) return t("Made by {0}", "Vyrobil agent {0}", maker.name);
    if (result) return t("You can save it, or change it.", "Můžete to uložit, nebo změnit.");
    if (isSequence) return `${countsOf(pieces)} · ${inSeconds(lengthOf(draft, pieces, lengths ?? {}))}`;
    if (isOneVideo) return t("Choose the best part", "Vyberte nejlepší část");
    return t("Drag the picture to choose what stays in view", "Přetažením obrazu zvolíte, co zůstane vidět");
  };

  return (
    <div className={css.editor}>
      <PaneHead
        alone
        back={{ label: t("All photos and videos", "Všechny fotky a videa"), onPress: openAll }}
        title={title}
        detail={detail()}
      >
        {result ? (
          <Button tone="main" icon={Download} onPress={() => save(result)}>
            {t("Save a copy", "Uložit kopii")}
          </Button>
        ) : (
          <Button
            tone="main"
            icon={{ video: Clapperboard, photos: Crop, collage: LayoutGrid, cover: Crop }[kind]}
            disabled={!isReady || works}
            busy={busy}
            onPress={make}
          >
            {makeLabel}
          </Button>
        )}
        {given.length === 1 && <MoreOf copy={given[0]!} library={library} />}
      </PaneHead>
      <div className={css.body}>
        <section className={css.stage}>
          {result ? (
            <Result key={result.id} copy={result} shape={result.format ?? draft.seen} />
          ) : (
            <Stage
              kind={kind}
              draft={draft}
              change={change}
              pieces={pieces}
              current={pieces.indexOf(piece)}
              onCurrent={setCurrent}
              from={part?.start ?? draft.moment ?? 0}
              to={
                part?.end ?? (isSequence && piece.type === "video" ? secondsOf(draft, piece, lengths ?? {}) : undefined)
              }
              playing={playing && !works}
              onPlaying={setPlaying}
            />
          )}
          {works ? (
            <div className={css.making}>
              <Making job={job} />
              <p>{t("You can go on elsewhere.", "Můžete zatím dělat něco jiného.")}</p>
              <Button size="small" disabled={job.cancelRequested} onPress={() => stopJob(job.id)}>
                {t("Stop", "Zastavit")}
              </Button>
            </div>
          ) : (
            <>
              {problem !== undefined && <Problem problem={problem} />}
              {problem === undefined && job?.status === "failed" && <Problem problem={job.error} />}
              {isSequence && !areLongEnough(draft, pieces, lengths ?? {}) && (
                <Problem problem="Each clip or photo must be longer than twice the transition" />
              )}
              {!result && part && (
                <Strip id={piece.id} length={length} start={part.start} end={part.end} onChange={change} />
              )}
              {!result && kind === "cover" && length > 0 && (
                <MomentStrip
                  id={piece.id}
                  length={length}
                  moment={draft.moment}
                  onChange={(moment) => change({ moment })}
                />
              )}
              {!result && pieces.length > 1 && kind !== "collage" && (
                <Pieces
                  label={t("In this order", "V tomto pořadí")}
                  pieces={pieces}
                  current={current}
                  note={isSequence ? (copy) => clock(secondsOf(draft, copy, lengths ?? {})) : undefined}
                  onPress={(index) => (setCurrent(index), setPlaying(isSequence))}
                  onMove={(from, to) => {
                    change({ sources: draft.sources.toSpliced(from, 1).toSpliced(to, 0, draft.sources[from]!) });
                    setCurrent(to);
                  }}
                />
              )}
              {result && shown.length > 1 && (
                <Pieces
                  label={t("What was made", "Co vzniklo")}
                  pieces={shown}
                  current={shown.indexOf(result)}
                  onPress={setCurrent}
                />
              )}
              {!result && kind === "collage" && (
                <LayoutChoice
                  layout={draft.layout}
                  shape={draft.seen}
                  count={pieces.length}
                  onChange={(layout) => change({ layout })}
                />
              )}
            </>
          )}
        </section>
        <fieldset className={css.side} disabled={works}>
          <Choices kind={kind} draft={draft} pieces={pieces} piece={piece} change={change} />
        </fieldset>
      </div>
    </div>
  );
}

function MoreOf({ copy, library }: { copy: Copy; library: Library }) {
  return (
    <Menu
      placement="bottom-end"
      items={[
        { label: t("Save a copy", "Uložit kopii"), icon: Download, onChoose: () => save(copy) },
        {
          label: t("Remove", "Odebrat"),
          icon: Trash2,
          danger: true,
          onChoose: async () => {
            await removeCopy(copy.id);
            void library.reload();
            openAll();
          },
        },
      ]}
    >
      <IconButton icon={Ellipsis} label={t("More", "Další")} />
    </Menu>
  );
}
