import { weekdayNames, t } from "../../texts";
import css from "./schedules.module.css";

export function WeekdayPicker({ days, onChange }: { days: number[]; onChange: (days: number[]) => void }) {
  const long = weekdayNames("long");
  return (
    <fieldset className={css.days} aria-label={t("Days", "Dny")}>
      {weekdayNames("short").map((name, index) => {
        const day = index + 1;
        const chosen = days.includes(day);
        return (
          <label key={day} title={long[index]}>
            <input
              type="checkbox"
              aria-label={long[index]}
              checked={chosen}
              onChange={() => onChange(chosen ? days.filter((one) => one !== day) : [...days, day].sort())}
            />
            <span aria-hidden>{name}</span>
          </label>
        );
      })}
    </fieldset>
  );
}
