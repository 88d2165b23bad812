import { FolderOpen } from "lucide-react";
import { useState } from "react";
import { useAsync } from "../bridge/useAsync";
import { t } from "../texts";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import css from "./Picture.module.css";

interface Props {
  name: string;
  /** Returns the picture as a data URL, null if it can't be shown. */
  load: () => Promise<string | null>;
  /** Returns the full-size picture if `load` returns a preview. */
  loadFullSize?: () => Promise<string | null>;
  /** Shows the file in its folder. */
  onShow?: () => void;
  /** The picture is loaded again when this changes. */
  id: string;
  /** Shown while there is no picture. */
  fallback: React.ReactNode;
}

/** Thumbnail that opens the full picture. */
export function Picture({ name, load, loadFullSize, onShow, id, fallback }: Props) {
  const { value } = useAsync(() => load().catch(() => null), [id]);
  const [open, setOpen] = useState(false);
  const fullSize = useAsync(async () => (open && loadFullSize ? loadFullSize().catch(() => null) : null), [id, open]);
  if (!value) return fallback;
  return (
    <>
      <button
        type="button"
        className={css.picture}
        aria-label={t("Open the picture {0}", "Otevřít obrázek {0}", name)}
        onClick={() => setOpen(true)}
      >
        <img src={value} alt={name} />
      </button>
      {open && (
        <Dialog
          wide
          title={name}
          onClose={() => setOpen(false)}
          footer={
            onShow && (
              <Button icon={FolderOpen} onPress={onShow}>
                {t("Show in its folder", "Ukázat ve složce")}
              </Button>
            )
          }
        >
          <img className={css.fullSize} src={fullSize.value ?? value} alt={name} />
        </Dialog>
      )}
    </>
  );
}
