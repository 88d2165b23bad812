import { PicturePicker } from "../../components/PicturePicker";
import { ProjectIcon, projectIcons } from "../../components/ProjectIcon";
import { currentLanguage, t } from "../../texts";

interface Props {
  name: string;
  icon: string | undefined;
  onChange: (icon: string) => void;
}

/** Selects the project's icon. Until one is chosen, it depends on the name. */
export function IconPicker({ name, icon, onChange }: Props) {
  return (
    <PicturePicker
      label={t("Choose an icon", "Vybrat ikonu")}
      value={icon}
      options={projectIcons.map(({ id, czech, english }) => ({
        value: id,
        label: currentLanguage() === "cs" ? czech : english,
        picture: <ProjectIcon icon={id} name="" size={40} />,
      }))}
      onChange={onChange}
    >
      <ProjectIcon icon={icon} name={name} size={56} />
    </PicturePicker>
  );
}
