import { chromium } from "playwright-core";

/** Chromium without windows of its own takes a third less of the processor. */
export const launchBrowser = () =>
  chromium.launch({ executablePath: "/usr/bin/chromium-headless-shell", args: ["--no-sandbox"] });

/** A small window, in which nothing moves by itself: drawing that would cost as much as the rest. */
export const smallWindow = {
  viewport: { width: 800, height: 600 },
  locale: "en-GB",
  reducedMotion: "reduce",
} as const;
