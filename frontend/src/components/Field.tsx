import { Eye, EyeOff, Search, X } from "lucide-react";
import { type ComponentProps, type ReactNode, useEffect, useId, useLayoutEffect, useRef, useState } from "react";
import { formatClock, t } from "../texts";
import { isTime, readTime } from "../texts/days";
import { IconButton } from "./Button";
import css from "./Field.module.css";

interface LabelProps {
  label: string;
  hint?: ReactNode;
  problem?: string;
  /** Hides the label. Screen readers still read it. */
  hideLabel?: boolean;
}

function Frame({
  label,
  hint,
  problem,
  hideLabel,
  children,
}: LabelProps & { children: (ids: { id: string; "aria-describedby"?: string; "aria-invalid"?: true }) => ReactNode }) {
  const id = useId();
  const note = problem ?? hint;
  // Focuses the invalid field after a button was pressed, but not while the user writes in another field.
  useEffect(() => {
    if (problem && !document.activeElement?.matches("input, textarea")) document.getElementById(id)?.focus();
  }, [id, problem]);
  return (
    <div className={css.field}>
      <label htmlFor={id} className={hideLabel ? "only-spoken" : undefined}>
        {label}
      </label>
      {children({
        id,
        "aria-describedby": note ? `${id}-note` : undefined,
        "aria-invalid": problem ? true : undefined,
      })}
      {note && (
        <p id={`${id}-note`} data-problem={problem ? true : undefined}>
          {note}
        </p>
      )}
    </div>
  );
}

type TextProps = LabelProps &
  Omit<ComponentProps<"input">, "onChange" | "className" | "type"> & {
    /** Use `TimeField` for times. */
    type?: "text" | "email" | "password" | "date";
    value: string;
    onChange: (value: string) => void;
    /** Content at the end of the field, such as a button. */
    end?: ReactNode;
  };

export function TextField({ label, hint, problem, hideLabel, onChange, end, type = "text", ...rest }: TextProps) {
  const [shown, setShown] = useState(false);
  const secret = type === "password";
  return (
    <Frame {...{ label, hint, problem, hideLabel }}>
      {(ids) => (
        <div className={css.box}>
          <input
            dir="auto"
            {...rest}
            {...ids}
            type={secret && shown ? "text" : type}
            autoComplete={secret ? "off" : rest.autoComplete}
            onChange={(event) => onChange(event.target.value)}
          />
          {secret && (
            <IconButton
              size="small"
              icon={shown ? EyeOff : Eye}
              label={shown ? t("Hide", "Skrýt") : t("Show", "Zobrazit")}
              onPress={() => setShown(!shown)}
            />
          )}
          {end}
        </div>
      )}
    </Frame>
  );
}

/** Milliseconds after which an incomplete time counts as invalid. */
const validationDelay = 800;

interface TimeProps extends Omit<LabelProps, "problem"> {
  /** "07:30", or the entered text if that is not a time. */
  value: string;
  onChange: (time: string) => void;
  /** May be empty. */
  optional?: boolean;
}

/**
 * Text field for a time. Invalid input stays in the field and must not be saved. Replaces WebKit's own time field,
 * which reads the minutes of "0730" as another hour.
 */
export function TimeField({ value, onChange, optional, ...labelled }: TimeProps) {
  const [written, setWritten] = useState<string>();
  const [rested, setRested] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(setRested, validationDelay, written);
    return () => clearTimeout(timer);
  }, [written]);
  const isValid = isTime(value) || (optional && !value);
  const isWriting = written !== undefined && written !== rested; // "7:3" can still become a time
  return (
    <TextField
      {...labelled}
      problem={
        isValid || isWriting
          ? undefined
          : t("Write a time such as {0}.", "Napište čas, třeba {0}.", formatClock("19:30"))
      }
      size={8}
      autoComplete="off"
      value={written ?? (isTime(value) ? formatClock(value) : value)}
      onChange={(text) => {
        setWritten(text);
        onChange(readTime(text) ?? text.trim());
      }}
      onClick={({ currentTarget }) => written === undefined && currentTarget.select()}
      onBlur={() => setWritten(undefined)}
    />
  );
}

export function SearchField({
  label,
  value,
  onChange,
  ...rest
}: { label: string; value: string; onChange: (value: string) => void } & Omit<
  ComponentProps<"input">,
  "onChange" | "className"
>) {
  return (
    <div className={css.box} data-search>
      <Search aria-hidden />
      <input
        dir="auto"
        spellCheck={false}
        {...rest}
        type="search"
        aria-label={label}
        placeholder={label}
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === "Escape" && value) {
            event.stopPropagation();
            onChange("");
          } else rest.onKeyDown?.(event);
        }}
      />
      {value && <IconButton size="small" icon={X} label={t("Clear", "Vymazat")} onPress={() => onChange("")} />}
    </div>
  );
}

type AreaProps = LabelProps &
  Omit<ComponentProps<"textarea">, "onChange" | "className"> & {
    value: string;
    onChange: (value: string) => void;
    /** Without a frame, for use inside a composer. */
    bare?: boolean;
    maxRows?: number;
  };

/** Field for longer text, which grows with its content. */
export function TextArea({
  label,
  hint,
  problem,
  hideLabel,
  onChange,
  bare,
  rows = 3,
  maxRows = 14,
  ...rest
}: AreaProps) {
  const area = useRef<HTMLTextAreaElement>(null);
  const fit = () => {
    const element = area.current;
    if (!element) return;
    // Fixes the height of the frame during the measurement, so that a chat above keeps its scroll position.
    const frame = element.parentElement!;
    Object.assign(frame.style, { height: `${frame.offsetHeight}px`, alignContent: "start" });
    element.style.height = "auto";
    element.style.height = `${element.scrollHeight + element.offsetHeight - element.clientHeight}px`;
    Object.assign(frame.style, { height: "", alignContent: "" });
  };
  useLayoutEffect(fit, [rest.value]);
  useEffect(() => {
    fit(); // a dialog opens after its content is rendered
    // Puts the cursor at the end of an existing text.
    const { length } = area.current!.value;
    if (document.activeElement === area.current) area.current!.setSelectionRange(length, length);
    // The same text needs more lines if the field gets narrower.
    let width = area.current!.clientWidth;
    const watch = new ResizeObserver(() => {
      if (!area.current || area.current.clientWidth === width) return;
      width = area.current.clientWidth;
      fit();
    });
    watch.observe(area.current!);
    return () => watch.disconnect();
  }, []);
  return (
    <Frame {...{ label, hint, problem, hideLabel }}>
      {(ids) => (
        <textarea
          dir="auto"
          {...rest}
          {...ids}
          ref={area}
          rows={rows}
          className={css.area}
          data-bare={bare || undefined}
          style={{ maxHeight: `min(${maxRows} * 1lh + 20px, 40vh)` }}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Frame>
  );
}
