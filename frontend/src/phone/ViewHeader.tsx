import { ChevronLeft } from "lucide-react";
import type { ReactNode } from "react";
import { IconButton } from "../components/Button";
import { t } from "../texts";
import css from "./phone.module.css";
import { goBack } from "./route";

interface Props {
  picture?: ReactNode;
  title: string;
  detail?: string;
  /** Actions or an icon at the end. */
  children?: ReactNode;
  /** Makes the title a button that shows more. */
  onPress?: () => void;
}

/** Header of a view that is open over a page, with a back button. */
export function ViewHeader({ picture, title, detail, children, onPress }: Props) {
  const Title = onPress ? "strong" : "h1";
  const words = (
    <>
      {picture}
      <span>
        <Title>{title}</Title>
        {detail && <small>{detail}</small>}
      </span>
      {children}
    </>
  );
  return (
    <div className={css.bar}>
      <span className={css.back}>
        <IconButton icon={ChevronLeft} label={t("Back", "Zpět")} onPress={goBack} />
      </span>
      {onPress && <h1 className="only-spoken">{title}</h1>}
      {onPress ? (
        <button type="button" aria-haspopup="dialog" onClick={onPress}>
          {words}
        </button>
      ) : (
        <div>{words}</div>
      )}
    </div>
  );
}
