import { ImageUp, Shuffle } from "lucide-react";
import { useRef } from "react";
import { Avatar } from "../../parts/Avatar";
import { Button } from "../../parts/Button";
import { t } from "../../texts";
import css from "./agents.module.css";

const largest = 4 * 1024 * 1024;

const read = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });

interface Props {
  id: string;
  picture: string | undefined;
  onChange: (picture: string) => void;
  onProblem: (problem: unknown) => void;
}

/** The agent's face: one that is drawn, another draw, or a picture of the person's own. */
export function Portrait({ id, picture, onChange, onProblem }: Props) {
  const input = useRef<HTMLInputElement>(null);
  const take = async (file: File | undefined) => {
    if (!file) return;
    if (file.size > largest) onProblem(t("Choose a picture up to 4 MB.", "Vyberte obrázek do 4 MB."));
    else await read(file).then(onChange, onProblem);
  };
  return (
    <div className={css.portrait}>
      <Avatar id={id} picture={picture} size={88} />
      <div>
        <Button size="small" icon={Shuffle} onPress={() => onChange(`draw-${Math.random().toString(36).slice(2, 8)}`)}>
          {t("Another face", "Jiná tvář")}
        </Button>
        <Button size="small" icon={ImageUp} onPress={() => input.current?.click()}>
          {t("Own picture", "Vlastní obrázek")}
        </Button>
        <input
          ref={input}
          type="file"
          hidden
          accept="image/png,image/jpeg,image/webp,image/gif"
          onChange={({ target }) => {
            void take(target.files?.[0]);
            target.value = "";
          }}
        />
      </div>
    </div>
  );
}
