// Sixty faces that never rest cost a whole core. So they take turns: each second one of them blinks, now and then one
// nods. Nothing happens while the window is hidden or nobody is in sight.

const inSight = new Set<Element>();
let seconds = 0;
let clock: ReturnType<typeof setInterval> | undefined;

const anyOf = <Item>(items: Iterable<Item>) => {
  const all = [...items];
  return all[Math.floor(Math.random() * all.length)];
};

const shapesOf = (face: Element, parts: string) => [...face.querySelectorAll<SVGGElement>(parts)];

/** Shut and open again, without the steps between: at this speed nobody sees them, and each would be a new picture. */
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

function live() {
  seconds += 1;
  const face = anyOf(inSight);
  // Few together take their time, as a single one should not blink each second.
  if (!face || Math.random() * 4 > inSight.size) return;
  if (seconds % 10) blink(face);
  else nod(face);
}

function restOrLive() {
  const awake = inSight.size > 0 && !document.hidden && !matchMedia("(prefers-reduced-motion: reduce)").matches;
  if (awake) clock ??= setInterval(live, 1000);
  else clock = void clearInterval(clock);
}

let watcher: IntersectionObserver | undefined;

function watch() {
  document.addEventListener("visibilitychange", restOrLive);
  return new IntersectionObserver((changes) => {
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting) inSight.add(target);
      else inSight.delete(target);
    }
    restOrLive();
  });
}

/** Lets a drawn face take part until the returned function is called. */
export function comesAlive(face: Element): () => void {
  watcher ??= watch();
  watcher.observe(face);
  return () => {
    watcher?.unobserve(face);
    inSight.delete(face);
    restOrLive();
  };
}
