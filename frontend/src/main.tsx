import "./design/fonts";
import "./design/tokens.css";
import "./design/themes.css";
import "./design/looks.css";
import "./design/base.css";
import { createRoot } from "react-dom/client";
import { flushOnPageHide, loadInterfaceState, savingProblem } from "./bridge/interfaceState";
import { syncAppearance } from "./design/appearance";
import { App } from "./frame/App";
import { syncLanguage, restoreLanguage, initLanguage } from "./frame/language";

syncAppearance();
flushOnPageHide();
loadInterfaceState()
  .then(restoreLanguage)
  .catch((problem) => savingProblem.set(problem));
await initLanguage();
syncLanguage();
createRoot(document.getElementById("root")!).render(<App />);
