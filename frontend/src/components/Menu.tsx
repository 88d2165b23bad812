import type { Placement } from "@floating-ui/react-dom";
import { Check, type LucideIcon } from "lucide-react";
import { Fragment, type ReactElement, type ReactNode, cloneElement, useId, useState } from "react";
import { formatNumber, t } from "../texts";
import { createMatcher } from "../texts/textSearch";
import { Badge } from "./Badge";
import { Keys } from "./Keys";
import css from "./Menu.module.css";
import { Popover } from "./Popover";
import { report } from "./Toast";
import { moveFocusByKey } from "./rovingFocus";

export interface MenuItem {
  label: string;
  hint?: string;
  icon?: LucideIcon;
  picture?: ReactNode;
  shortcut?: string;
  danger?: boolean;
  disabled?: boolean;
  /** Makes the item a checkbox. */
  checked?: boolean;
  /** Number of items that wait there for the user. */
  count?: number;
  onChoose: () => unknown;
}

interface MenuProps {
  /** The button that opens the menu. */
  children: ReactElement<{ onPress?: (event: React.MouseEvent<HTMLButtonElement>) => unknown }>;
  /** `null` draws a line between groups. */
  items: (MenuItem | null)[];
  placement?: Placement;
}

const run = (item: MenuItem) => {
  const outcome = item.onChoose();
  if (outcome instanceof Promise) outcome.catch(report);
};

export function Menu({ children, items, placement }: MenuProps) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const opener = cloneElement(children, {
    "aria-haspopup": "menu",
    "aria-expanded": anchor !== null,
    onPress: (event: React.MouseEvent<HTMLButtonElement>) => setAnchor(anchor ? null : event.currentTarget),
  } as object);
  return (
    <>
      {opener}
      {anchor && <MenuPopover anchor={anchor} items={items} placement={placement} onClose={() => setAnchor(null)} />}
    </>
  );
}

interface MenuPopoverProps {
  anchor: HTMLElement;
  items: (MenuItem | null)[];
  placement?: Placement;
  onClose: () => void;
}

/** The open menu without its button, for menus that are opened in another way. */
export function MenuPopover({ anchor, items, placement, onClose }: MenuPopoverProps) {
  return (
    <Popover anchor={anchor} onClose={onClose} placement={placement}>
      <div role="menu" className={css.list} onKeyDown={(event) => moveFocusByKey(event, "[role^=menuitem]")}>
        {items.map((item, index) =>
          item === null ? (
            <hr key={`line-${index}`} />
          ) : (
            <button
              key={`${index} ${item.label}`}
              type="button"
              role={item.checked === undefined ? "menuitem" : "menuitemcheckbox"}
              aria-checked={item.checked}
              data-first={item.checked || undefined}
              className={css.item}
              data-danger={item.danger || undefined}
              disabled={item.disabled}
              onClick={() => (onClose(), run(item))}
            >
              {item.checked ? <Check aria-hidden /> : (item.picture ?? (item.icon && <item.icon aria-hidden />))}
              <LabelWithHint label={item.label} hint={item.hint} />
              {item.count ? <Badge tone="agent">{formatNumber(item.count)}</Badge> : null}
              {item.shortcut && <Keys shortcut={item.shortcut} />}
            </button>
          ),
        )}
      </div>
    </Popover>
  );
}

function LabelWithHint({ label, hint }: { label: string; hint?: string }) {
  return (
    <span className={css.words}>
      {label}
      {hint && <small>{hint}</small>}
    </span>
  );
}

export interface Option<Value extends string> {
  value: Value;
  label: string;
  hint?: string;
  picture?: ReactNode;
  /** Options with the same group are listed under its name. */
  group?: string;
  /** Text of the button if this option is chosen. Default: the label. */
  whenChosen?: string;
}

interface SelectProps<Value extends string> {
  label: string;
  /** Shows the label before the chosen option. Otherwise only screen readers read it. */
  showLabel?: boolean;
  value: Value;
  options: Option<Value>[];
  onChange: (value: Value) => unknown;
  /** Returns options for text that the user types, in addition to the list. */
  createOptions?: (text: string) => Option<Value>[];
  /** Without a frame, for use inside a composer or a toolbar. */
  bare?: boolean;
  disabled?: boolean;
}

const minOptionsForSearch = 10;

export function Select<Value extends string>({
  label,
  showLabel,
  value,
  options,
  onChange,
  createOptions,
  bare,
  disabled,
}: SelectProps<Value>) {
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [search, setSearch] = useState("");
  const id = useId();
  const chosen = options.find((option) => option.value === value);
  const close = () => (setAnchor(null), setSearch(""));
  const query = search.trim();
  const isFound = createMatcher(query);
  const matches = ({ label, hint, group }: Option<Value>) => isFound(`${group ?? ""} ${label} ${hint ?? ""}`);
  const created = (createOptions && query ? createOptions(query) : []).filter(
    ({ value }) => !options.some((option) => option.value === value),
  );
  const shown = query ? [...options.filter(matches), ...created] : options;
  const isSearchable = options.length >= minOptionsForSearch || createOptions !== undefined;
  const shownName = chosen?.whenChosen ?? chosen?.label;
  const choose = (option: Option<Value>) => {
    close();
    const outcome = onChange(option.value);
    if (outcome instanceof Promise) outcome.catch(report);
  };
  return (
    <>
      <button
        type="button"
        className={css.select}
        data-bare={bare || undefined}
        disabled={disabled}
        aria-haspopup="listbox"
        aria-expanded={anchor !== null}
        aria-label={shownName === label ? label : `${label} ${shownName ?? ""}`}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
        onKeyDown={(event) => {
          if (event.key !== "ArrowDown" && event.key !== "ArrowUp") return;
          event.preventDefault();
          setAnchor(event.currentTarget);
        }}
      >
        {chosen?.picture}
        {showLabel && <span className={css.prefix}>{`${label} `}</span>}
        <span className={css.value}>{shownName ?? "–"}</span>
        <span className={css.arrow} aria-hidden />
      </button>
      {anchor && (
        <Popover anchor={anchor} onClose={close} fitWidth>
          <div
            onKeyDown={(event) =>
              event.target instanceof HTMLInputElement && !event.key.startsWith("Arrow")
                ? undefined
                : moveFocusByKey(event, "[role=option]")
            }
          >
            {isSearchable && (
              <input
                className={css.search}
                data-first
                value={search}
                placeholder={
                  createOptions ? t("Search or type a name", "Hledejte, nebo napište název") : t("Search", "Hledat")
                }
                spellCheck={false}
                aria-label={label}
                aria-controls={id}
                onChange={(event) => setSearch(event.target.value)}
                onKeyDown={(event) => {
                  if (event.key !== "Enter") return;
                  event.preventDefault(); // would submit the surrounding form
                  if (shown[0]) choose(shown[0]);
                }}
              />
            )}
            <div role="listbox" id={id} aria-label={label} className={css.list}>
              {shown.map((option, index) => (
                <Fragment key={option.value}>
                  {option.group && option.group !== shown[index - 1]?.group && (
                    <p className={css.group} aria-hidden>
                      {option.group}
                    </p>
                  )}
                  <button
                    type="button"
                    role="option"
                    aria-selected={option.value === value}
                    aria-label={option.group && [option.group, option.label, option.hint].filter(Boolean).join(", ")}
                    data-first={(option.value === value && !isSearchable) || undefined}
                    className={css.item}
                    onClick={() => choose(option)}
                  >
                    {option.picture}
                    <LabelWithHint label={option.label} hint={option.hint} />
                    {option.value === value && <Check aria-hidden />}
                  </button>
                </Fragment>
              ))}
            </div>
            {shown.length === 0 && (
              <p className={css.group}>{t("Nothing found. Try another word.", "Nic se nenašlo. Zkuste jiné slovo.")}</p>
            )}
          </div>
        </Popover>
      )}
    </>
  );
}
