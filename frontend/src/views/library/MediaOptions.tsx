import { Download } from "lucide-react";
import { useEffect } from "react";
import { downloadSpeechModel, checkSpeechModel, useSpeechModel } from "../../bridge/speech";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { Progress } from "../../components/Progress";
import { formatDuration, formatNumber, t } from "../../texts";
import { explain } from "../../texts/problems";
import { useAgentRequests } from "./agentRequests";
import { type Draft, type Kind, noTransition, hasEmoji, maxTitleLength } from "./draft";
import type { LibraryCopy } from "./media";
import { ShapeChoice } from "./ShapeChoice";
import css from "./editor.module.css";

/** Returns the offered transitions. If an agent has chosen another one, adds it under FFmpeg's name. */
const transitionOptions = (now: string) => {
  const offered = offeredTransitions();
  return offered.some(({ value }) => value === now) ? offered : [...offered, { value: now, label: now }];
};

const offeredTransitions = () => [
  { value: noTransition, label: t("Straight cut", "Ostrý střih") },
  { value: "fade", label: t("Fade", "Prolnutí") },
  { value: "fadeblack", label: t("Fade through black", "Přes černou") },
  { value: "dissolve", label: t("Dissolve", "Rozpuštění") },
  { value: "slideleft", label: t("Push", "Odsunutí") },
  { value: "wipeleft", label: t("Wipe", "Setření") },
  { value: "circleopen", label: t("Circle", "Kruh") },
  { value: "zoomin", label: t("Zoom in", "Přiblížení") },
];

/** Returns the offered durations and the current one, which an agent can have set to another value. */
const durationOptions = (offered: number[], now: number) =>
  [...new Set([...offered, now])]
    .sort((left, right) => left - right)
    .map((seconds) => ({ value: String(seconds), label: formatDuration(seconds) }));

interface Props {
  kind: Kind;
  draft: Draft;
  pieces: LibraryCopy[];
  piece: LibraryCopy;
  change: (more: Partial<Draft>) => void;
}

function VideoOptions({ draft, pieces, change }: Omit<Props, "kind">) {
  const joins = pieces.length > 1;
  const hasPhoto = pieces.some(({ type }) => type === "image");
  const hasClip = pieces.some(({ type }) => type === "video");
  return (
    <>
      {joins && (
        <Select
          showLabel
          label={t("Between clips", "Mezi záběry")}
          value={draft.transition}
          options={transitionOptions(draft.transition)}
          onChange={(transition) => change({ transition })}
        />
      )}
      {hasPhoto && (
        <Select
          showLabel
          label={t("Photos are shown for", "Každá fotka je vidět")}
          value={String(draft.photoSeconds)}
          options={durationOptions([2, 3, 4, 5, 7, 10], draft.photoSeconds)}
          onChange={(seconds) => change({ photoSeconds: Number(seconds) })}
        />
      )}
      {joins && hasClip && (
        <Select
          showLabel
          label={t("Clips play at most", "Z klipu nejvýš")}
          value={String(draft.clipSeconds)}
          options={durationOptions([3, 6, 10, 20, 30, 60], draft.clipSeconds)}
          onChange={(seconds) => change({ clipSeconds: Number(seconds) })}
        />
      )}
      {hasPhoto && (
        <Toggle
          label={t("Slow movement in photos", "Fotky se pomalu pohybují")}
          checked={draft.moving}
          onChange={(moving) => change({ moving })}
        />
      )}
      {hasClip && <WholePictureToggle draft={draft} change={change} />}
    </>
  );
}

const WholePictureToggle = ({ draft, change }: Pick<Props, "draft" | "change">) => (
  <Toggle
    label={t("Show the whole picture", "Ukázat celý obraz")}
    hint={t("On a blurred background, nothing cropped", "Na rozmazaném pozadí, nic se neořízne")}
    checked={draft.whole}
    onChange={(whole) => change({ whole })}
  />
);

const megabytes = (bytes: number) => formatNumber(Math.round(bytes / (1 << 20)));

/** Option to show spoken words as text in the video. Offers to download the speech model, which it needs. */
function Subtitles({ draft, change }: Pick<Props, "draft" | "change">) {
  const model = useSpeechModel();
  useEffect(() => void checkSpeechModel().catch(() => undefined), []);
  if (!model) return null;
  const downloadLabel = t(
    "Learning to listen: {0} of {1} MB",
    "Učí se poslouchat: {0} z {1} MB",
    megabytes(model.received),
    megabytes(model.total),
  );
  return (
    <div className={css.subtitles}>
      <Toggle
        label={t("Subtitles", "Titulky")}
        hint={t("For people who watch without sound", "Pro všechny, kdo se dívají bez zvuku")}
        checked={draft.subtitles}
        disabled={!model.ready}
        onChange={(subtitles) => change({ subtitles })}
      />
      {model.downloading && (
        <>
          <small>{downloadLabel}</small>
          <Progress label={downloadLabel} value={model.received / model.total} />
        </>
      )}
      {!model.ready && !model.downloading && (
        <>
          {model.problem && <Problem problem={model.problem} />}
          <small>
            {t(
              "Tavrel first downloads what it needs to understand speech: {0} MB, once.",
              "Tavrel si nejdřív stáhne, co potřebuje, aby rozuměl řeči: {0} MB, jednou.",
              megabytes(model.total),
            )}
          </small>
          <Button size="small" icon={Download} onPress={() => downloadSpeechModel()}>
            {t("Download", "Stáhnout")}
          </Button>
        </>
      )}
    </div>
  );
}

/** Options for the result. The usual ones come first, the rest is under "More". */
export function MediaOptions({ kind, draft, pieces, piece, all, change }: Props & { all: readonly LibraryCopy[] }) {
  const agentRequests = useAgentRequests(piece.projectId);
  const logo = useWorkspace(
    ({ settings }) => settings.find(({ id }) => id === `promo-brand-${piece.projectId}`)?.logoAsset,
  );
  const hasLogo = all.some(({ id }) => id === logo);
  const isVideo = kind === "video";
  const isOneVideo = isVideo && pieces.length === 1 && piece.type === "video";
  const more = {
    video: <VideoOptions draft={draft} pieces={pieces} piece={piece} change={change} />,
    photos: pieces.length === 1 && (
      <>
        <Select
          showLabel
          label={t("Cut into slides", "Rozřezat na snímky")}
          value={String(draft.slices)}
          options={[0, 2, 3, 4, 5, 6, 7, 8, 9, 10].map((slices) => ({
            value: String(slices),
            label: slices ? String(slices) : t("No", "Ne"),
          }))}
          onChange={(slices) => change({ slices: Number(slices) })}
        />
        {agentRequests?.agent && (
          <Button size="small" onPress={() => agentRequests.askForPlainBackground(piece, all)}>
            {t("Ask {0} for a plain background", "Čisté pozadí udělá {0}", agentRequests.agent.name)}
          </Button>
        )}
      </>
    ),
    collage: null,
    cover: <WholePictureToggle draft={draft} change={change} />,
  }[kind];
  return (
    <div className={css.choices}>
      <ShapeChoice kind={kind} draft={draft} pieces={pieces} piece={piece} change={change} />
      <TextField
        label={t("Title", "Nadpis")}
        placeholder={t("No title", "Bez nadpisu")}
        maxLength={maxTitleLength}
        value={draft.title}
        problem={
          hasEmoji(draft.title)
            ? explain("The current caption font does not support emoji. Use plain text for the rendered title")
            : undefined
        }
        onChange={(title) => change({ title })}
      />
      {isOneVideo && <Subtitles draft={draft} change={change} />}
      {isOneVideo && (
        <Toggle
          label={t("Cut out silence", "Vynechat ticho")}
          checked={draft.withoutSilence}
          onChange={(withoutSilence) => change({ withoutSilence })}
        />
      )}
      {kind === "photos" && hasLogo && (
        <Toggle
          label={t("Our logo in the corner", "Naše logo v rohu")}
          checked={draft.logo}
          onChange={(logo) => change({ logo })}
        />
      )}
      {(kind === "photos" || kind === "cover") && (
        <Toggle
          label={t("Show what the app covers", "Ukázat, co aplikace zakryje")}
          checked={draft.showsHiddenAreas}
          onChange={(showsHiddenAreas) => change({ showsHiddenAreas })}
        />
      )}
      {more && (
        <details className={css.more}>
          <summary>{t("More", "Další")}</summary>
          <div>{more}</div>
        </details>
      )}
    </div>
  );
}
