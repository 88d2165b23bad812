// Animates one visible face per second: it blinks, or sometimes nods. Sixty faces that are always animated would use a
// whole CPU core. Stops while the window is hidden or no face is visible.

const inSight = new Set<Element>();
let seconds = 0;
let clock: ReturnType<typeof setInterval> | undefined;

const anyOf = <Item>(items: Iterable<Item>) => {
  const all = [...items];
  return all[Math.floor(Math.random() * all.length)];
};

const shapesOf = (face: Element, parts: string) => [...face.querySelectorAll<SVGGElement>(parts)];

/**
 * Closes and opens the eyes without intermediate frames, which nobody would notice and which would each cause a
 * repaint.
 */
function blink(face: Element) {
  const eyes = shapesOf(face, ".blink");
  for (const eye of eyes) eye.style.transform = "scaleY(0.15)";
  setTimeout(() => eyes.forEach((eye) => eye.style.removeProperty("transform")), 130);
}

function nod(face: Element) {
  const low = "rotate(3deg) translateY(3px)";
  for (const head of shapesOf(face, ".sway, .squash"))
    head.animate({ transform: ["none", low, "none"] }, { duration: 600, easing: "ease-in-out" });
}

function animateRandomFace() {
  seconds += 1;
  const face = anyOf(inSight);
  // With few faces, skips some turns, so that a single one doesn't blink every second.
  if (!face || Math.random() * 4 > inSight.size) return;
  if (seconds % 10) blink(face);
  else nod(face);
}

function updateTimer() {
  const awake = inSight.size > 0 && !document.hidden && !matchMedia("(prefers-reduced-motion: reduce)").matches;
  if (awake) clock ??= setInterval(animateRandomFace, 1000);
  else clock = void clearInterval(clock);
}

let watcher: IntersectionObserver | undefined;

function watch() {
  document.addEventListener("visibilitychange", updateTimer);
  return new IntersectionObserver((changes) => {
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting) inSight.add(target);
      else inSight.delete(target);
    }
    updateTimer();
  });
}

/** Includes a face in the animation until the returned function is called. */
export function animateFace(face: Element): () => void {
  watcher ??= watch();
  watcher.observe(face);
  return () => {
    watcher?.unobserve(face);
    inSight.delete(face);
    updateTimer();
  };
}
