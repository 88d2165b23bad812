import {
  File,
  FileArchive,
  FileAudio,
  FileCode2,
  FileImage,
  FileSpreadsheet,
  FileText,
  FileVideo,
  Folder,
  FolderOpen,
  type LucideIcon,
  X,
} from "lucide-react";
import { useState } from "react";
import { formatBytes, t } from "../texts";
import css from "./FileChip.module.css";

const kinds: [LucideIcon, RegExp][] = [
  [FileImage, /\.(png|jpe?g|gif|webp|svg|bmp|avif|hei[cf])$/i],
  [FileText, /\.(txt|md|pdf|docx?|odt|rtf)$/i],
  [FileSpreadsheet, /\.(csv|xlsx?|xlsb|ods)$/i],
  [
    FileCode2,
    /\.(c|cc|cpp|h|hpp|cs|css|go|html?|java|jsx?|json|kt|lua|php|py|rb|rs|sh|sql|swift|toml|tsx?|xml|ya?ml)$/i,
  ],
  [FileArchive, /\.(zip|gz|xz|zst|7z|rar|tar)$/i],
  [FileAudio, /\.(mp3|wav|flac|ogg|m4a)$/i],
  [FileVideo, /\.(mp4|mov|webm|mkv)$/i],
];

/** Returns the name of a file. Pasted pictures have none, so they get a common label. */
export function fileName(path: string): string {
  const name = path.replace(/\/+$/, "").split("/").pop() ?? path;
  return /^pasted-[\da-f-]{36}\./.test(name) ? t("Pasted picture", "Vložený obrázek") : name;
}

/** Icon for the type of a file, determined by its name. */
export function FileIcon({ name, folder }: { name: string; folder?: boolean }) {
  const Icon = folder ? Folder : (kinds.find(([, extension]) => extension.test(name))?.[0] ?? File);
  return <Icon aria-hidden />;
}

/** Label for deleted files, to which records restored from a backup can still refer. */
export const deletedLabel = () => t("This file was deleted", "Tento soubor byl smazán");

interface Props {
  path: string;
  /** URL of a preview, shown instead of the icon. */
  picture?: string;
  size?: number;
  folder?: boolean;
  /** The file was deleted. Only its name is shown. */
  isDeleted?: boolean;
  onOpen?: () => void;
  onShow?: () => void;
  onRemove?: () => void;
}

export function FileChip({ path, picture, size, folder, isDeleted, onOpen, onShow, onRemove }: Props) {
  const name = fileName(path);
  const [failedPicture, setFailedPicture] = useState<string>(); // few browsers can show HEIC photos
  const words = (
    <>
      {picture && picture !== failedPicture ? (
        <img src={picture} alt="" onError={() => setFailedPicture(picture)} />
      ) : (
        <FileIcon name={name} folder={folder} />
      )}
      <span>{name}</span>
      {size !== undefined && <small>{formatBytes(size)}</small>}
      {isDeleted && <small>{deletedLabel()}</small>}
    </>
  );
  return (
    <span className={css.chip} title={path}>
      {onOpen && !isDeleted ? (
        <button type="button" onClick={onOpen}>
          {words}
        </button>
      ) : (
        <span>{words}</span>
      )}
      {onShow && !isDeleted && (
        <button
          type="button"
          aria-label={t("Show {0} in its folder", "Ukázat {0} ve složce", name)}
          data-tip={t("Show in its folder", "Ukázat ve složce")}
          onClick={onShow}
        >
          <FolderOpen aria-hidden />
        </button>
      )}
      {onRemove && (
        <button type="button" aria-label={t("Remove {0}", "Odebrat {0}", name)} onClick={onRemove}>
          <X aria-hidden />
        </button>
      )}
    </span>
  );
}
