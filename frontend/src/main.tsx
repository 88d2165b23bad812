import "./design/fonts";
import "./design/tokens.css";
import "./design/themes.css";
import "./design/looks.css";
import "./design/base.css";
import { createRoot } from "react-dom/client";
import { followPageEnd, loadInterfaceState, savingProblem } from "./bridge/interfaceState";
import { followAppearance } from "./design/appearance";
import { App } from "./frame/App";
import { followLanguage, keepLanguage, startLanguage } from "./frame/language";

followAppearance();
followPageEnd();
loadInterfaceState()
  .then(keepLanguage)
  .catch((problem) => savingProblem.set(problem));
await startLanguage();
followLanguage();
createRoot(document.getElementById("root")!).render(<App />);
