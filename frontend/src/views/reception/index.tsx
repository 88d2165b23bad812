import { useWorkspace } from "../../bridge/workspace";
import { Ask } from "./Ask";
import { FirstSteps } from "./FirstSteps";
import css from "./reception.module.css";

export default function Reception() {
  const connected = useWorkspace(({ accounts }) => accounts.some(({ status }) => status === "connected"));
  if (connected) return <Ask />;
  return (
    <div className={css.reception}>
      <FirstSteps />
    </div>
  );
}
