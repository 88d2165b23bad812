import { type ReactNode, createContext, useContext } from "react";
import css from "./EmptyState.module.css";

interface Props {
  title: string;
  /** Shows an example of what belongs here. */
  picture?: ReactNode;
  children?: ReactNode;
  /** The first thing to do. The drawn lines lead to it. */
  action?: ReactNode;
}

/** Whether the page has a heading above. */
export const HasHeadingContext = createContext(false);

/** Placeholder for an empty view: what belongs here and what to do first. */
export function EmptyState({ title, picture, children, action }: Props) {
  const Heading = useContext(HasHeadingContext) ? "h2" : "h1";
  return (
    <section className={css.empty}>
      <BrandLines />
      {picture}
      <Heading>{title}</Heading>
      {children && <p>{children}</p>}
      {action && <div className={css.action}>{action}</div>}
    </section>
  );
}

/** The two lines of the app's symbol, drawn large. They come from both sides and meet above the following content. */
export function BrandLines() {
  return (
    <svg className={css.brandLines} viewBox="0 0 480 120" aria-hidden="true">
      <path data-you d="M0 14H190a42 42 0 0 1 42 42v56" />
      <path data-agent d="M480 14H290a42 42 0 0 0-42 42v26" />
      <path data-agent d="M248 108v.01" />
    </svg>
  );
}
