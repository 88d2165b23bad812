import { FolderOpen } from "lucide-react";
import { useState } from "react";
import { useAnswer } from "../bridge/useAnswer";
import { t } from "../texts";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import css from "./Picture.module.css";

interface Props {
  name: string;
  /** Gives the picture as a data address; null when it can't be shown. */
  load: () => Promise<string | null>;
  /** The same in full, where `load` gives a small one. */
  loadWhole?: () => Promise<string | null>;
  /** The way to its file. */
  onShow?: () => void;
  /** Loaded again when this changes. */
  id: string;
  /** What stands in its place while there is no picture. */
  instead: React.ReactNode;
}

/** A picture in small. Pressed, it opens in full. */
export function Picture({ name, load, loadWhole, onShow, id, instead }: Props) {
  const { value } = useAnswer(() => load().catch(() => null), [id]);
  const [open, setOpen] = useState(false);
  const whole = useAnswer(async () => (open && loadWhole ? loadWhole().catch(() => null) : null), [id, open]);
  if (!value) return instead;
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
          <img className={css.whole} src={whole.value ?? value} alt={name} />
        </Dialog>
      )}
    </>
  );
}
