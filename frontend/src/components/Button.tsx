import type { LucideIcon } from "lucide-react";
import { type ComponentProps, type ReactNode, useRef, useState } from "react";
import { BrandSymbol } from "../design/BrandSymbol";
import css from "./Button.module.css";
import { useErrorReport } from "./Toast";

type Press = (event: React.MouseEvent<HTMLButtonElement>) => unknown;

interface Common extends Omit<ComponentProps<"button">, "onClick" | "className" | "children"> {
  /** May return a promise: the button is busy until it settles, and an error is shown to the user. */
  onPress?: Press;
  busy?: boolean;
}

interface ButtonProps extends Common {
  children: ReactNode;
  icon?: LucideIcon;
  tone?: "main" | "agent" | "normal" | "quiet" | "danger";
  size?: "small" | "normal" | "large";
}

function usePress(onPress: Press | undefined) {
  const [working, setWorking] = useState(false);
  const running = useRef(false);
  const reportErrors = useErrorReport();
  const press: Press = (event) => {
    if (running.current) return;
    const outcome = onPress?.(event);
    if (!(outcome instanceof Promise)) return;
    running.current = true;
    setWorking(true);
    reportErrors(outcome);
    const end = () => {
      running.current = false;
      setWorking(false);
    };
    outcome.then(end, end);
  };
  return { press, working };
}

export function Button({
  children,
  icon: Icon,
  tone = "normal",
  size = "normal",
  onPress,
  busy,
  title,
  type = "button",
  ...rest
}: ButtonProps) {
  const { press, working } = usePress(onPress);
  const waiting = busy || working;
  return (
    <button
      {...rest}
      type={type}
      className={css.button}
      data-tip={title} // a native tooltip would cover what the button opens
      aria-description={title}
      data-tone={tone}
      data-size={size}
      aria-busy={waiting || undefined}
      onClick={press}
    >
      {waiting ? <BrandSymbol size={16} working /> : Icon && <Icon aria-hidden />}
      <span className={css.label}>{children}</span>
    </button>
  );
}

interface IconButtonProps extends Common {
  icon: LucideIcon;
  /** Read by screen readers and shown on hover. */
  label: string;
  shortcut?: string;
  chosen?: boolean;
  size?: "small" | "normal";
}

export function IconButton({
  icon: Icon,
  label,
  shortcut,
  chosen,
  size = "normal",
  onPress,
  busy,
  ...rest
}: IconButtonProps) {
  const { press, working } = usePress(onPress);
  return (
    <button
      {...rest}
      type="button"
      className={css.icon}
      data-size={size}
      aria-label={label}
      aria-pressed={chosen}
      data-tip={label}
      data-tip-keys={shortcut}
      aria-busy={busy || working || undefined}
      onClick={press}
    >
      {busy || working ? <BrandSymbol size={18} working /> : <Icon aria-hidden />}
    </button>
  );
}
