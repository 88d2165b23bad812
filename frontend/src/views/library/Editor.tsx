import { Clapperboard, Crop, Download, Ellipsis, Image, LayoutGrid, PenLine, Trash2 } from "lucide-react";
import { useState } from "react";
import { Button, IconButton } from "../../components/Button";
import { Menu } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { PaneHeader } from "../../components/Pane";
import { notify } from "../../components/Toast";
import { useAttempt } from "../../components/useAttempt";
import { counted, t } from "../../texts";
import { useReviser } from "./agentRequests";
import { MediaOptions } from "./MediaOptions";
import {
  type Draft,
  type Kind,
  areLongEnough,
  formatDuration,
  hasEmoji,
  lengthOf,
  partOf,
  countResults,
  secondsOf,
} from "./draft";
import { LayoutChoice } from "./LayoutChoice";
import { JobProgress } from "./JobProgress";
import { useMediaAgent } from "./useMediaAgent";
import { type LibraryCopy, type Library, problemOf, saveCopy, stopJob } from "./media";
import { Pieces } from "./Pieces";
import { openLibrary } from "./navigation";
import { RemoveCopies } from "./RemoveCopies";
import { Result, MediaPreview } from "./MediaPreview";
import { MomentSlider, TrimSlider } from "./TrimSlider";
import { type Editing, useEditing } from "./useEditing";
import css from "./editor.module.css";

async function save(copy: LibraryCopy) {
  const path = await saveCopy(copy.id);
  if (path) notify(t("Saved as {0}", "Uloženo jako {0}", path.split("/").pop()!));
}

const isSequence = ({ kind, pieces, piece }: Editing) =>
  kind === "video" && (pieces.length > 1 || piece.type === "image");

/** Returns a summary such as "2 clips, 1 photo · 17 seconds". */
function summarize({ draft, pieces, lengths }: Editing): string {
  const clips = pieces.filter(({ type }) => type === "video").length;
  const photos = pieces.length - clips;
  const seconds = Math.round(lengthOf(draft, pieces, lengths));
  const counts = [
    clips > 0 && counted(clips, ["{0} clip", "{0} clips"], ["{0} klip", "{0} klipy", "{0} klipů"]),
    photos > 0 && counted(photos, ["{0} photo", "{0} photos"], ["{0} fotka", "{0} fotky", "{0} fotek"]),
  ];
  return [
    counts.filter(Boolean).join(", "),
    counted(seconds, ["{0} second", "{0} seconds"], ["{0} sekunda", "{0} sekundy", "{0} sekund"]),
  ].join(" · ");
}

const kinds = {
  video: {
    icon: Clapperboard,
    make: (count: number) =>
      count === 1
        ? t("Make the video", "Vyrobit video")
        : counted(
            count,
            ["Make {0} video", "Make {0} videos"],
            ["Vyrobit {0} video", "Vyrobit {0} videa", "Vyrobit {0} videí"],
          ),
  },
  photos: {
    icon: Crop,
    make: (count: number) =>
      count === 1
        ? t("Make the picture", "Vyrobit obrázek")
        : counted(
            count,
            ["Make {0} picture", "Make {0} pictures"],
            ["Vyrobit {0} obrázek", "Vyrobit {0} obrázky", "Vyrobit {0} obrázků"],
          ),
  },
  collage: { icon: LayoutGrid, make: () => t("Make the collage", "Vyrobit koláž") },
  cover: { icon: Image, make: () => t("Make the cover", "Vyrobit obálku") },
};

function titleOf(editing: Editing): string {
  const { kind, pieces } = editing;
  if (kind === "collage") return t("Collage", "Koláž");
  if (kind === "cover") return t("Cover", "Obálka");
  if (kind === "video") return isSequence(editing) ? t("New video", "Nové video") : t("Video", "Video");
  return pieces.length > 1 ? t("Photos", "Fotky") : t("Photo", "Fotka");
}

function useDetail(editing: Editing): string {
  const mediaAgent = useMediaAgent(editing.made);
  if (mediaAgent) return t("Made by {0}", "Vyrobil agent {0}", mediaAgent.name);
  if (editing.result) return t("You can save it, or change it.", "Můžete to uložit, nebo změnit.");
  if (isSequence(editing)) return summarize(editing);
  if (editing.kind === "video") return t("Choose the best part", "Vyberte nejlepší část");
  return t("Drag the picture to choose what stays in view", "Přetažením obrazu zvolíte, co zůstane vidět");
}

function More({ copy, library }: { copy: LibraryCopy; library: Library }) {
  const [removing, setRemoving] = useState(false);
  const reviser = useReviser(copy);
  return (
    <>
      <Menu
        placement="bottom-end"
        items={[
          ...(reviser
            ? [
                {
                  label: t("Ask {0} to change this", "Změnu udělá {0}", reviser.agent.name),
                  hint: reviser.joinNotice,
                  icon: PenLine,
                  onChoose: reviser.ask,
                },
              ]
            : []),
          { label: t("Save a copy", "Uložit kopii"), icon: Download, onChoose: () => save(copy) },
          { label: t("Remove", "Odebrat"), icon: Trash2, danger: true, onChoose: () => setRemoving(true) },
        ]}
      >
        <IconButton icon={Ellipsis} label={t("More", "Další")} />
      </Menu>
      {removing && <RemoveCopies copies={[copy]} library={library} onClose={() => setRemoving(false)} />}
    </>
  );
}

interface BelowProps {
  editing: Editing;
  change: (more: Partial<Draft>) => void;
  onPiece: (index: number) => void;
}

/** Controls below the picture: the part of the video, the order of the pieces, or the layout. */
function EditorControls({ editing, change, onPiece }: BelowProps) {
  const { kind, draft, pieces, piece, current, setCurrent, lengths, results, result } = editing;
  const length = lengths[piece.id];
  if (result)
    return results.length > 1 ? (
      <Pieces
        label={t("What was made", "Co vzniklo")}
        pieces={results}
        current={results.indexOf(result)}
        onPress={setCurrent}
      />
    ) : null;
  if (kind === "collage")
    return (
      <LayoutChoice
        layout={draft.layout}
        shape={draft.previewShape}
        count={pieces.length}
        onChange={(layout) => change({ layout })}
      />
    );
  if (kind === "cover" && length)
    return <MomentSlider length={length} moment={draft.moment} onChange={(moment) => change({ moment })} />;
  if (pieces.length > 1)
    return (
      <Pieces
        label={t("In this order", "V tomto pořadí")}
        pieces={pieces}
        current={current}
        note={kind === "video" ? (copy) => formatDuration(secondsOf(draft, copy, lengths)) : undefined}
        onPress={onPiece}
        onMove={(from, to) => {
          change({ sources: draft.sources.toSpliced(from, 1).toSpliced(to, 0, draft.sources[from]!) });
          setCurrent(to);
        }}
      />
    );
  return kind === "video" && length ? (
    <TrimSlider length={length} {...partOf(draft, length)} onChange={change} />
  ) : null;
}

/** Returns the part of the current piece that is played, in seconds. */
function playedPart(editing: Editing): { from: number; to?: number } {
  const { kind, draft, piece, lengths } = editing;
  if (kind === "cover") return { from: draft.moment ?? 0 };
  if (isSequence(editing)) return { from: 0, to: editing.isMeasured ? secondsOf(draft, piece, lengths) : undefined };
  const { start, end } = partOf(draft, lengths[piece.id] ?? 0);
  return end > start ? { from: start, to: end } : { from: 0 };
}

interface Props {
  kind: Kind;
  pieces: LibraryCopy[];
  library: Library;
}

/** Editor for videos, photos, collages and covers: the result in large, with a few options beside it. */
export function Editor({ kind, pieces: given, library }: Props) {
  const editing = useEditing(kind, given, library);
  const { draft, pieces, piece, lengths, request, job, works, result, setCurrent } = editing;
  const shownCopy = result ?? given[0]!;
  const [playing, setPlaying] = useState(false);
  const { busy, problem, attempt } = useAttempt();
  const change = (more: Partial<Draft>) => {
    if (works) return;
    setPlaying(false);
    editing.change(more);
  };
  const make = () => {
    setPlaying(false);
    return attempt(() => library.make(request));
  };
  const { icon, make: makeLabel } = kinds[kind];
  const failure = problem ?? (job && problemOf(job));
  return (
    <div className={css.editor}>
      <PaneHeader
        standalone
        back={{ label: t("All photos and videos", "Všechny fotky a videa"), onPress: openLibrary }}
        title={titleOf(editing)}
        detail={useDetail(editing)}
      >
        {result ? (
          <Button tone="main" icon={Download} onPress={() => save(result)}>
            {t("Save a copy", "Uložit kopii")}
          </Button>
        ) : (
          <Button
            tone="main"
            icon={icon}
            disabled={!editing.isMeasured || hasEmoji(draft.title) || works}
            busy={busy}
            onPress={make}
          >
            {makeLabel(countResults(request))}
          </Button>
        )}
        {given.length === 1 && <More key={shownCopy.id} copy={shownCopy} library={library} />}
      </PaneHeader>
      <div className={css.body}>
        <section className={css.stage}>
          {result ? (
            <Result key={result.id} copy={result} shape={result.format ?? draft.previewShape} />
          ) : (
            <MediaPreview
              kind={kind}
              draft={draft}
              change={change}
              pieces={pieces}
              current={pieces.indexOf(piece)}
              onCurrent={setCurrent}
              {...playedPart(editing)}
              playing={playing && !works}
              onPlaying={setPlaying}
            />
          )}
          {failure !== undefined && <Problem problem={failure} />}
          {isSequence(editing) && !areLongEnough(draft, pieces, lengths) && (
            <Problem problem="Each clip or photo must be longer than twice the transition" />
          )}
          {works ? (
            <div className={css.progress}>
              <JobProgress job={job!} />
              <p>{t("You can do something else meanwhile.", "Můžete zatím dělat něco jiného.")}</p>
              <Button size="small" disabled={job!.cancelRequested} onPress={() => stopJob(job!.id)}>
                {t("Stop", "Zastavit")}
              </Button>
            </div>
          ) : (
            <EditorControls
              editing={editing}
              change={change}
              onPiece={(index) => {
                setCurrent(index);
                setPlaying(kind === "video");
              }}
            />
          )}
        </section>
        <fieldset className={css.side} disabled={works}>
          <MediaOptions
            kind={kind}
            draft={draft}
            pieces={pieces}
            piece={piece}
            all={library.copies ?? []}
            change={change}
          />
        </fieldset>
      </div>
    </div>
  );
}
