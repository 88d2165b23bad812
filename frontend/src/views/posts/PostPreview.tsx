import { Play } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import { type Post, postMediaUrl, postPictureUrl } from "../../bridge/posts";
import { releaseOnUnmount } from "../../bridge/mediaPlayer";
import { report } from "../../components/Toast";
import { markInvisibleInLine, markInvisible } from "../../components/invisibleCharacters";
import { t } from "../../texts";
import { splitAtMore, isVideo, rulesOf } from "./rules";
import css from "./posts.module.css";

/** A picture of a post. For a video, `loadVideo` returns the URL to play. */
export interface PostMedium {
  key: string;
  picture: string;
  loadVideo?: () => Promise<string>;
}

export const postMedia = (post: Post): PostMedium[] =>
  post.media.map((path, index) => ({
    key: path,
    picture: postPictureUrl(post, index),
    ...(isVideo(path) && { loadVideo: () => postMediaUrl(post, path) }),
  }));

function Picture({ medium: { picture, loadVideo } }: { medium: PostMedium }) {
  const [isGone, setGone] = useState(false);
  const [address, setAddress] = useState<string>();
  if (address) return <video ref={releaseOnUnmount} src={address} poster={picture} autoPlay controls playsInline />;
  return (
    <>
      {isGone ? (
        <p>{t("This picture can't be shown.", "Tento obrázek nejde zobrazit.")}</p>
      ) : (
        <img src={picture} alt={t("Picture of the post", "Obrázek příspěvku")} onError={() => setGone(true)} />
      )}
      {loadVideo && (
        <button
          type="button"
          className={css.play}
          aria-label={t("Play", "Přehrát")}
          onClick={() => loadVideo().then(setAddress, report)}
        >
          <Play aria-hidden />
        </button>
      )}
    </>
  );
}

interface MediaProps {
  media: readonly PostMedium[];
  /** Limits of the height, relative to the width. */
  tallest?: number;
  flattest?: number;
}

function Media({ media, tallest = 1.25, flattest = 0 }: MediaProps) {
  const [at, setAt] = useState(0);
  const index = Math.min(at, media.length - 1);
  const shown = media[index];
  if (!shown) return null;
  return (
    <div className={css.media} style={{ "--tallest": tallest, "--flattest": flattest } as React.CSSProperties}>
      <Picture key={shown.key} medium={shown} />
      {media.length > 1 && (
        <button
          type="button"
          className={css.number}
          aria-label={t("Next picture", "Další obrázek")}
          onClick={() => setAt((index + 1) % media.length)}
        >
          {index + 1} / {media.length}
        </button>
      )}
    </div>
  );
}

/** The text of a post. After some lines, the rest is collapsed and can be expanded in its place. */
function PostText({ post, platform }: { post: Post; platform: string }) {
  const text = useRef<HTMLParagraphElement>(null);
  const [isOpen, setOpen] = useState(false);
  const [isLong, setLong] = useState(false);
  useLayoutEffect(() => {
    const measure = () => setLong(text.current!.scrollHeight > text.current!.clientHeight + 4);
    const watch = new ResizeObserver(measure);
    watch.observe(text.current!);
    return () => watch.disconnect();
  }, []);
  const isStory = post.placement === "story";
  const [seen, later] = isStory ? ["", post.text] : splitAtMore(post.text, rulesOf(platform).visible);
  const title = post.subject || post.title;
  return (
    <div className={css.text}>
      {title && <strong>{markInvisibleInLine(title)}</strong>}
      {post.to && <small>{t("To {0}", "Komu: {0}", markInvisibleInLine(post.to))}</small>}
      <p ref={text} data-open={isOpen || undefined}>
        {markInvisible(seen)}
        {later && (
          <>
            {!isStory && <b>… {t("more", "více")}</b>}
            <span>{markInvisible(later)}</span>
          </>
        )}
      </p>
      {isLong && !isOpen && (
        <button type="button" onClick={() => setOpen(true)}>
          {t("Read on", "Číst dál")}
        </button>
      )}
    </div>
  );
}

/** Maximum height of a story here, relative to its width. A whole screen would have 1.78. */
const storyHeight = 1.6;

/** A post as its network shows it. */
export function PostPreview({ post, platform, media }: { post: Post; platform: string; media: readonly PostMedium[] }) {
  const { isPicture, picture, tallest = picture?.tallest } = rulesOf(platform);
  const shape =
    post.placement === "story"
      ? { tallest: storyHeight }
      : { tallest, flattest: picture?.widest && 1 / picture.widest };
  const words = <PostText key="words" post={post} platform={platform} />;
  const pictures = <Media key="media" media={media} {...shape} />;
  return isPicture ? [pictures, words] : [words, pictures];
}
