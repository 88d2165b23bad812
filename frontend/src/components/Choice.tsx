import { type ReactNode, useId } from "react";
import css from "./Choice.module.css";
import { SpokenSpace } from "./Row";
import { useErrorReport } from "./Toast";
import { moveFocusByKey } from "./rovingFocus";

interface ToggleProps {
  label: string;
  hint?: ReactNode;
  checked: boolean;
  disabled?: boolean;
  /** Shows only the switch. Screen readers still read the label. */
  hideLabel?: boolean;
  onChange: (checked: boolean) => unknown;
}

export function Toggle({ label, hint, checked, disabled, hideLabel, onChange }: ToggleProps) {
  const id = useId();
  const reportErrors = useErrorReport();
  return (
    <label className={css.toggle} data-quiet={hideLabel || undefined}>
      <input
        type="checkbox"
        role="switch"
        checked={checked}
        disabled={disabled}
        aria-describedby={hint ? id : undefined}
        onChange={(event) => reportErrors(onChange(event.target.checked))}
      />
      <span className={hideLabel ? "only-spoken" : css.words}>
        {label}
        {hint && <small id={id}>{hint}</small>}
      </span>
    </label>
  );
}

interface RadioGroupProps<Value extends string> {
  label: string;
  value: Value;
  options: { value: Value; label: string; hint?: string; picture?: ReactNode }[];
  onChange: (value: Value) => unknown;
  /** `bar`: a few short labels side by side. `cards`: each with a picture or an explanation. */
  shape?: "bar" | "cards";
}

/** Radio buttons for a few options, all of them visible. */
export function RadioGroup<Value extends string>({
  label,
  value,
  options,
  onChange,
  shape = "bar",
}: RadioGroupProps<Value>) {
  const name = useId();
  const reportErrors = useErrorReport();
  return (
    <fieldset className={css[shape]} aria-label={label}>
      {options.map((option) => (
        <label key={option.value}>
          <input
            type="radio"
            name={name}
            checked={option.value === value}
            onChange={() => reportErrors(onChange(option.value))}
          />
          {option.picture}
          <span className={css.words}>
            {option.label}
            {option.hint && <small>{option.hint}</small>}
          </span>
        </label>
      ))}
    </fieldset>
  );
}

interface TabsProps<Value extends string> {
  label: string;
  value: Value;
  tabs: { value: Value; label: string; count?: number }[];
  onChange: (value: Value) => void;
  children: ReactNode;
}

export function Tabs<Value extends string>({ label, value, tabs, onChange, children }: TabsProps<Value>) {
  const id = useId();
  return (
    <>
      <div
        role="tablist"
        aria-label={label}
        className={css.tabs}
        onKeyDown={(event) => moveFocusByKey(event, "[role=tab]", "horizontal")}
      >
        {tabs.map((tab) => (
          <button
            key={tab.value}
            type="button"
            role="tab"
            id={`${id}-${tab.value}`}
            aria-selected={tab.value === value}
            aria-controls={`${id}-panel`}
            tabIndex={tab.value === value ? 0 : -1}
            onClick={() => onChange(tab.value)}
            onFocus={() => onChange(tab.value)}
          >
            {tab.label}
            {tab.count !== undefined && <SpokenSpace />}
            {tab.count !== undefined && <span>{tab.count}</span>}
          </button>
        ))}
      </div>
      <div role="tabpanel" id={`${id}-panel`} aria-labelledby={`${id}-${value}`} className={css.panel}>
        {children}
      </div>
    </>
  );
}
