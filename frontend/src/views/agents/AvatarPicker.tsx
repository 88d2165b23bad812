import { ImageUp, Shuffle } from "lucide-react";
import { useRef } from "react";
import { useWorkspace } from "../../bridge/workspace";
import { Avatar } from "../../components/Avatar";
import { Button } from "../../components/Button";
import { PicturePicker } from "../../components/PicturePicker";
import { allFaces, unusedFace } from "../../components/faces";
import { t } from "../../texts";
import css from "./agents.module.css";

const maxBytes = 4 * 1024 * 1024;

const read = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });

interface Props {
  face: string | undefined;
  onChange: (face: string) => void;
  onProblem: (problem: unknown) => void;
}

/** Selects the agent's avatar: a built-in face or an image file. */
export function AvatarPicker({ face, onChange, onProblem }: Props) {
  const agents = useWorkspace(({ agents }) => agents);
  const input = useRef<HTMLInputElement>(null);
  const importFile = async (file: File | undefined) => {
    if (!file) return;
    if (file.size > maxBytes) onProblem(t("Choose a picture up to 4 MB.", "Vyberte obrázek do 4 MB."));
    else await read(file).then(onChange, onProblem);
  };
  return (
    <div className={css.portrait}>
      <PicturePicker
        label={t("Choose a face", "Vybrat tvář")}
        value={face}
        options={allFaces.map((value, at) => ({
          value,
          label: t("Face {0}", "Tvář {0}", at + 1),
          picture: <Avatar face={value} size={40} />,
        }))}
        onChange={onChange}
      >
        <Avatar face={face} size={112} />
      </PicturePicker>
      <div>
        <Button
          size="small"
          icon={Shuffle}
          onPress={() => onChange(unusedFace([face, ...agents.map(({ avatar }) => avatar)]))}
        >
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
            void importFile(target.files?.[0]);
            target.value = "";
          }}
        />
      </div>
    </div>
  );
}
