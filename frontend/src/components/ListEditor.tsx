import { ArrowUp, Plus, X } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../texts";
import { Button, IconButton } from "./Button";
import { Menu } from "./Menu";
import { CardRow } from "./Page";

export interface ListEditorItem {
  value: string;
  label: string;
  picture?: ReactNode;
  detail?: string;
}

interface Props {
  title: string;
  detail: string;
  chosen: readonly ListEditorItem[];
  /** Items that can be added. */
  others: readonly ListEditorItem[];
  maxCount?: number;
  /** The order matters: the first item has priority. */
  ordered?: boolean;
  onChange: (values: string[]) => unknown;
}

/** Rows of a card for editing a short list. */
export function ListEditor({ title, detail, chosen, others, maxCount = Infinity, ordered, onChange }: Props) {
  const values = chosen.map(({ value }) => value);
  return (
    <>
      <CardRow title={title} detail={detail}>
        {others.length > 0 && chosen.length < maxCount && (
          <Menu
            placement="bottom-end"
            items={others.map(({ value, label }) => ({ label, onChoose: () => onChange([...values, value]) }))}
          >
            <Button size="small" icon={Plus}>
              {t("Add", "Přidat")}
            </Button>
          </Menu>
        )}
      </CardRow>
      {chosen.map(({ value, label, picture, detail }, index) => {
        const rest = values.filter((one) => one !== value);
        return (
          <CardRow key={value} leading={picture} title={label} detail={detail}>
            {ordered && index > 0 && (
              <IconButton
                size="small"
                icon={ArrowUp}
                label={t("Move {0} up", "Posunout nahoru: {0}", label)}
                onPress={() => onChange(rest.toSpliced(index - 1, 0, value))}
              />
            )}
            <IconButton
              size="small"
              icon={X}
              label={t("Remove {0}", "Odebrat {0}", label)}
              onPress={() => onChange(rest)}
            />
          </CardRow>
        );
      })}
    </>
  );
}
