import { ImagePlus, X } from "lucide-react";
import { call } from "../../bridge/call";
import { Button, IconButton } from "../../components/Button";
import { PicturePicker } from "../../components/PicturePicker";
import { t } from "../../texts";
import { type LibraryCopy, type Library, addFile, mediaUrl, smallPictureUrl } from "../library/media";
import { ensureProject } from "../library/project";
import type { PostMedium } from "./PostPreview";
import css from "./posts.module.css";

const maxMedia = 4;

/** Converts a photo or video of the library for a post. */
const fromLibrary = (copy: LibraryCopy): PostMedium => ({
  key: copy.id,
  picture: smallPictureUrl(copy.id),
  ...(copy.type === "video" && { loadVideo: () => mediaUrl(copy) }),
});

interface Props {
  library: Library;
  project: string;
  media: readonly PostMedium[];
  onChange: (media: PostMedium[]) => void;
}

/** The pictures of a post. More can be added from the library or from the computer. */
export function Pictures({ library: { copies = [], reload }, project, media, onChange }: Props) {
  const add = (more: readonly LibraryCopy[]) => onChange([...media, ...more.map(fromLibrary)].slice(0, maxMedia));
  const addFromComputer = async () => {
    const paths = await call("choose_files", { purpose: "media" });
    if (paths.length === 0) return;
    const projectId = await ensureProject(project);
    const added: LibraryCopy[] = [];
    for (const path of paths.slice(0, maxMedia - media.length)) added.push(...(await addFile(projectId, path)));
    add(added);
    await reload();
  };
  const others = copies.filter(({ id, path }) => !media.some(({ key }) => key === id || key === path));
  return (
    <div role="group" className={css.pictures} aria-label={t("Pictures", "Obrázky")}>
      <strong>{t("Pictures", "Obrázky")}</strong>
      {media.map((medium, index) => (
        <span key={medium.key}>
          <img src={medium.picture} alt="" />
          <IconButton
            size="small"
            icon={X}
            label={t("Remove picture {0}", "Odebrat obrázek {0}", index + 1)}
            onPress={() => onChange(media.filter((one) => one !== medium))}
          />
        </span>
      ))}
      {media.length < maxMedia && others.length > 0 && (
        <PicturePicker
          label={t("Add a picture from the library", "Přidat obrázek z knihovny")}
          value={undefined}
          options={others.map((copy) => ({
            value: copy.id,
            label: copy.name,
            picture: <img className={css.choice} src={smallPictureUrl(copy.id)} alt="" loading="lazy" />,
          }))}
          onChange={(id) => add(others.filter((copy) => copy.id === id))}
        >
          <span className={css.add}>
            <ImagePlus aria-hidden />
          </span>
        </PicturePicker>
      )}
      {media.length < maxMedia && (
        <Button size="small" tone="quiet" onPress={addFromComputer}>
          {t("From this computer…", "Z počítače…")}
        </Button>
      )}
    </div>
  );
}
