import "@fontsource/plus-jakarta-sans/400.css";
import "@fontsource/plus-jakarta-sans/600.css";
import "@fontsource/plus-jakarta-sans/700.css";
import "../design/tokens.css";
import "../design/themes.css";
import "../design/looks.css";
import "../design/base.css";
import "./phone.css";
import { createRoot } from "react-dom/client";
import { restoreLostFocus } from "../components/focus";
import { App } from "./App";
import { syncAppearance, initLanguage } from "./appearance";
import { startOutbox } from "./outbox";
import { pairId } from "./api/device";
import { pollHome } from "./api/home";
import { fitToViewport } from "./viewport";

syncAppearance();
fitToViewport();
pollHome();
startOutbox();
restoreLostFocus();
// An icon on the home screen opens the start page of the manifest, which would be the wrong one for pages from a relay.
if (!pairId) {
  const manifest = Object.assign(document.createElement("link"), { rel: "manifest", href: "/manifest.webmanifest" });
  document.head.append(manifest);
}
void initLanguage().then(() => createRoot(document.getElementById("root")!).render(<App />));
