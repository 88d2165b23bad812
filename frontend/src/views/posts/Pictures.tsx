import { ImagePlus, X } from "lucide-react";
import { call } from "../../bridge/call";
import { Button, IconButton } from "../../parts/Button";
import { PictureChoice } from "../../parts/PictureChoice";
import { t } from "../../texts";
import { type Copy, type Library, addFile, addressOf, smallPicture } from "../library/media";
import { projectFor } from "../library/project";
import type { Medium } from "./Shown";
import css from "./posts.module.css";

const most = 4;

/** Converts a photo or video of the library for a post. */
const fromLibrary = (copy: Copy): Medium => ({
  key: copy.id,
  picture: smallPicture(copy.id),
  ...(copy.type === "video" && { film: () => addressOf(copy) }),
});

interface Props {
  library: Library;
  project: string;
  media: readonly Medium[];
  onChange: (media: Medium[]) => void;
}

/** The pictures of a post. More can be added from the library or from the computer. */
export function Pictures({ library: { copies = [], reload }, project, media, onChange }: Props) {
  const add = (more: readonly Copy[]) => onChange([...media, ...more.map(fromLibrary)].slice(0, most));
  const addFromComputer = async () => {
    const paths = await call("choose_files", { purpose: "media" });
    if (paths.length === 0) return;
    const home = await projectFor(project);
    const added: Copy[] = [];
    for (const path of paths.slice(0, most - media.length)) added.push(...(await addFile(home, path)));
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
      {media.length < most && others.length > 0 && (
        <PictureChoice
          label={t("Add a picture from the library", "Přidat obrázek z knihovny")}
          value={undefined}
          options={others.map((copy) => ({
            value: copy.id,
            label: copy.name,
            picture: <img className={css.choice} src={smallPicture(copy.id)} alt="" loading="lazy" />,
          }))}
          onChange={(id) => add(others.filter((copy) => copy.id === id))}
        >
          <span className={css.add}>
            <ImagePlus aria-hidden />
          </span>
        </PictureChoice>
      )}
      {media.length < most && (
        <Button size="small" tone="quiet" onPress={addFromComputer}>
          {t("From this computer…", "Z počítače…")}
        </Button>
      )}
    </div>
  );
}
