import { Pause, Play } from "lucide-react";
import { type KeyboardEvent, type PointerEvent, type ReactNode, useEffect, useRef, useState } from "react";
import { pathExists } from "../../bridge/pathExists";
import { releaseOnUnmount } from "../../bridge/mediaPlayer";
import { useAsync } from "../../bridge/useAsync";
import { deletedLabel } from "../../components/FileChip";
import { Problem } from "../../components/Page";
import { t } from "../../texts";
import { type Draft, type Kind, secondsOf } from "./draft";
import { type LibraryCopy, type Shape, mediaUrl, largePictureUrl, shapes, smallPictureUrl } from "./media";
import { HiddenAreas, ResultPicture, Title, cropStyle } from "./ResultPicture";
import css from "./editor.module.css";

/** A frame in the given shape, as large as the space allows. */
export function Frame({
  shape,
  children,
  ...rest
}: { shape: Shape; children: ReactNode } & Omit<React.ComponentProps<"div">, "className" | "style">) {
  const { width, height } = shapes[shape];
  return (
    <div className={css.room}>
      <div {...rest} className={css.frame} style={{ "--wide": width, "--high": height } as React.CSSProperties}>
        {children}
      </div>
    </div>
  );
}

/** Seeks to a moment, since a player only shows the thumbnail until it plays or seeks. */
const seekTo = (video: HTMLVideoElement, seconds = 0) => (video.currentTime = Math.max(0.01, seconds));

interface PlayerProps {
  copy: LibraryCopy;
  draft: Draft;
  playing: boolean;
  from: number;
  to?: number;
  onStop: () => void;
  onEnd: () => void;
  onSize: (width: number, height: number) => void;
}

/** Plays a video of the library from one moment to another, cropped as in the result. */
function Player({ copy, draft, playing, from, to, onStop, onEnd, onSize }: PlayerProps) {
  const player = useRef<HTMLVideoElement>(null);
  const { value: address, problem } = useAsync(() => mediaUrl(copy), [copy.id]);
  useEffect(() => releaseOnUnmount(player.current!), []);
  // In WebKit, a video that begins to play while it seeks can freeze, so it begins after that.
  const begin = (video: HTMLVideoElement) =>
    video.play().catch(({ name }: DOMException) => name !== "AbortError" && onStop());
  useEffect(() => {
    const video = player.current;
    if (!video || !address) return;
    if (!playing) return video.pause();
    if (video.currentTime < from || video.currentTime >= (to ?? Infinity) - 0.1) video.currentTime = from;
    if (video.readyState > 0 && !video.seeking) void begin(video);
  }, [playing, address]);
  // When the user moves a handle, the video shows that moment.
  const moments = useRef({ from, to });
  useEffect(() => {
    const video = player.current;
    const before = moments.current;
    moments.current = { from, to };
    // The end is undefined until the length is known, so its first value is not a move.
    const moved = from !== before.from ? from : before.to !== undefined && to !== before.to ? to : undefined;
    if (!video || moved === undefined) return;
    video.pause();
    video.currentTime = moved;
  }, [from, to]);
  if (problem) return <Problem problem={problem} />;
  return (
    <video
      ref={player}
      src={address}
      poster={smallPictureUrl(copy.id)}
      preload="auto"
      playsInline
      data-whole={draft.whole || undefined}
      style={cropStyle(draft)}
      onLoadedMetadata={({ currentTarget: video }) => {
        onSize(video.videoWidth, video.videoHeight);
        seekTo(video, from);
      }}
      onSeeked={({ currentTarget: video }) => playing && begin(video)}
      onError={onStop}
      onTimeUpdate={({ currentTarget: video }) => {
        if (playing && to !== undefined && video.currentTime >= to) onEnd();
      }}
      onEnded={() => playing && onEnd()}
    />
  );
}

interface Props {
  kind: Kind;
  draft: Draft;
  change: (more: Partial<Draft>) => void;
  pieces: LibraryCopy[];
  current: number;
  onCurrent: (index: number) => void;
  /** The part of the current piece that is played, in seconds. */
  from: number;
  to?: number;
  playing: boolean;
  onPlaying: (playing: boolean) => void;
}

const clamp = (value: number) => Math.min(1, Math.max(0, value));

function UnreadableFile({ path }: { path: string }) {
  const { value: exists } = useAsync(() => pathExists(path), [path]);
  return exists !== undefined && <Problem problem={exists ? "Cannot read selected media" : deletedLabel()} />;
}

/** The large picture. Dragging it selects what stays in view, and videos play in it. */
export function MediaPreview({ kind, draft, change, pieces, current, onCurrent, from, to, playing, onPlaying }: Props) {
  const piece = pieces[current]!;
  const isPlayable = kind === "video" && (pieces.length > 1 || piece.type === "video");
  const [size, setSize] = useState({ width: 1, height: 1 });
  const [unreadable, setUnreadable] = useState<string>();
  const drag = useRef<{ x: number; y: number; focusX: number; focusY: number; moved: boolean }>(undefined);

  const next = () => {
    if (current + 1 < pieces.length) return onCurrent(current + 1);
    onPlaying(false);
    onCurrent(0);
  };
  useEffect(() => {
    if (!playing || piece.type !== "image") return;
    const timer = setTimeout(next, secondsOf(draft, piece, {}) * 1000);
    return () => clearTimeout(timer);
  }, [playing, current]);

  const press = (event: PointerEvent<HTMLDivElement>) => {
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { x: event.clientX, y: event.clientY, focusX: draft.focusX, focusY: draft.focusY, moved: false };
  };
  const move = (event: PointerEvent<HTMLDivElement>) => {
    const start = drag.current;
    if (!start) return;
    const { clientWidth, clientHeight } = event.currentTarget;
    const [dx, dy] = [event.clientX - start.x, event.clientY - start.y];
    if (Math.hypot(dx, dy) > 4) start.moved = true;
    if (!start.moved) return;
    const scale = Math.max(clientWidth / size.width, clientHeight / size.height);
    const hidden = { x: size.width * scale - clientWidth, y: size.height * scale - clientHeight };
    change({
      focusX: hidden.x > 1 ? clamp(start.focusX - dx / hidden.x) : start.focusX,
      focusY: hidden.y > 1 ? clamp(start.focusY - dy / hidden.y) : start.focusY,
    });
  };
  const release = () => {
    if (drag.current && !drag.current.moved && isPlayable) onPlaying(!playing);
    drag.current = undefined;
  };
  const handleArrowKeys = (event: KeyboardEvent) => {
    const step = { ArrowLeft: [-1, 0], ArrowRight: [1, 0], ArrowUp: [0, -1], ArrowDown: [0, 1] }[event.key];
    if (!step || event.target !== event.currentTarget) return;
    event.preventDefault();
    change({ focusX: clamp(draft.focusX + step[0]! * 0.05), focusY: clamp(draft.focusY + step[1]! * 0.05) });
  };

  return (
    <Frame
      shape={draft.previewShape}
      data-kind={kind}
      role="group"
      aria-label={t("Picture: arrow keys choose what stays in view", "Obraz: šipkami zvolíte, co zůstane vidět")}
      tabIndex={0}
      onPointerDown={press}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={() => (drag.current = undefined)}
      onKeyDown={handleArrowKeys}
    >
      <img hidden src={smallPictureUrl(piece.id)} alt="" onError={() => setUnreadable(piece.id)} />
      {unreadable === piece.id ? (
        <UnreadableFile path={piece.path} />
      ) : (kind === "video" || kind === "cover") && piece.type === "video" ? (
        <>
          {draft.whole && <img className={css.blurred} src={smallPictureUrl(piece.id)} alt="" />}
          <Player
            key={piece.id}
            copy={piece}
            draft={draft}
            playing={playing}
            from={from}
            to={to}
            onStop={() => onPlaying(false)}
            onEnd={next}
            onSize={(width, height) => setSize({ width, height })}
          />
        </>
      ) : (
        <ResultPicture
          large
          kind={kind}
          draft={draft}
          shape={draft.previewShape}
          pieces={pieces}
          piece={piece}
          onLoad={({ naturalWidth, naturalHeight }) => setSize({ width: naturalWidth, height: naturalHeight })}
        />
      )}
      {draft.showsHiddenAreas && <HiddenAreas shape={draft.previewShape} />}
      <Title text={draft.title} shape={draft.previewShape} />
      {isPlayable && (
        <button
          type="button"
          className={css.play}
          data-playing={playing || undefined}
          aria-label={playing ? t("Pause", "Pozastavit") : t("Play", "Přehrát")}
          onPointerDown={(event) => event.stopPropagation()}
          onClick={() => onPlaying(!playing)}
        >
          {playing ? <Pause aria-hidden /> : <Play aria-hidden />}
        </button>
      )}
    </Frame>
  );
}

/** A finished picture or video, uncropped. */
export function Result({ copy, shape }: { copy: LibraryCopy; shape: Shape }) {
  const { value: address, problem } = useAsync(
    async () => (copy.type === "video" ? await mediaUrl(copy) : largePictureUrl(copy.id)),
    [copy.id],
  );
  return (
    <Frame shape={shape}>
      {problem !== undefined && <Problem problem={problem} />}
      {copy.type === "video" ? (
        <video
          ref={releaseOnUnmount}
          src={address}
          poster={smallPictureUrl(copy.id)}
          preload="auto"
          playsInline
          controls
          data-result
          onLoadedMetadata={({ currentTarget }) => seekTo(currentTarget)}
        />
      ) : (
        <img src={address} alt={copy.name} data-result />
      )}
    </Frame>
  );
}
