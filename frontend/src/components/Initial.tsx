import css from "./Initial.module.css";

/** The first letter of a name, for items without a picture. */
export function Initial({ name }: { name: string }) {
  return (
    <span className={css.initial} aria-hidden="true">
      {[...name.trim()][0]?.toUpperCase()}
    </span>
  );
}
