import css from "./Initial.module.css";

/** Stands for something that has a name but no picture. */
export function Initial({ name }: { name: string }) {
  return (
    <span className={css.initial} aria-hidden="true">
      {[...name.trim()][0]?.toUpperCase()}
    </span>
  );
}
