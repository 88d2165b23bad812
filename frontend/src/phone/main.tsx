import "@fontsource/plus-jakarta-sans/400.css";
import "@fontsource/plus-jakarta-sans/600.css";
import "@fontsource/plus-jakarta-sans/700.css";
import "../design/tokens.css";
import "../design/themes.css";
import "../design/looks.css";
import "../design/base.css";
import "./phone.css";
import { createRoot } from "react-dom/client";
import { keepFocus } from "../parts/focus";
import { App } from "./App";
import { followAppearance, startLanguage } from "./appearance";
import { followOutbox } from "./outbox";
import { pair } from "./talk/device";
import { followHome } from "./talk/home";
import { followWindow } from "./window";

followAppearance();
followWindow();
followHome();
followOutbox();
keepFocus();
// An icon on the home screen opens the start page of the manifest, which would be the wrong one for pages from a relay.
if (!pair) {
  const manifest = Object.assign(document.createElement("link"), { rel: "manifest", href: "/manifest.webmanifest" });
  document.head.append(manifest);
}
void startLanguage().then(() => createRoot(document.getElementById("root")!).render(<App />));
