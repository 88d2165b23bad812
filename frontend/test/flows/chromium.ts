import { chromium } from "playwright-core";

/** Starts Chromium's headless shell, which needs a third less CPU time than Chromium with windows. */
export const launchBrowser = () =>
  chromium.launch({ executablePath: "/usr/bin/chromium-headless-shell", args: ["--no-sandbox"] });

/** A small window without animations, which would take as much CPU time as the rest of a test. */
export const smallWindow = {
  viewport: { width: 800, height: 600 },
  locale: "en-GB",
  reducedMotion: "reduce",
} as const;
