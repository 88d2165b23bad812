import type { ReactNode } from "react";
import css from "./NetworkIcon.module.css";

/** Line drawings in the style of the other icons, 24 × 24. */
const networkIcons: Record<string, ReactNode> = {
  discord: (
    <>
      <path d="M8 6.5c2.6-.8 5.4-.8 8 0l1-1.7c1.8.4 3 1 4 1.7 1.4 3.3 2 6.4 1.7 9.8-1.4 1.2-2.9 2-4.7 2.500l-1.3-2.100c-3.1 1-6.3 1-9.4 0L6 18.800c-1.8-.5-3.3-1.3-4.7-2.500C1 12.9 1.6 9.8 3 6.500c1-.7 2.2-1.3 4-1.700z" />
      <path d="M9 11.500v1.500M15 11.500v1.5" strokeWidth="2.6" />
    </>
  ),
  reddit: (
    <>
      <ellipse cx="12" cy="14.5" rx="8" ry="6" />
      <path d="m12 8.5 1-5 3.5.8M4.5 12.500a2 2 0 1 1 2-3M19.5 12.500a2 2 0 1 0-2-3M9.5 17c1.5 1 3.5 1 5 0" />
      <circle cx="17.5" cy="4.5" r="1" />
      <path d="M9 13.200v.1M15 13.200v.1" strokeWidth="2.6" />
    </>
  ),
  instagram: (
    <>
      <rect x="3" y="3" width="18" height="18" rx="5" />
      <circle cx="12" cy="12" r="4" />
      <path d="M16.8 7.200v.1" strokeWidth="2.4" />
    </>
  ),
  facebook: <path d="M17 3h-2.500A4.5 4.5 0 0 0 10 7.500V10H7v4h3v7h4v-7h3l1-4h-4V8a1 1 0 0 1 1-1h2z" />,
  linkedin: (
    <>
      <rect x="3" y="3" width="18" height="18" rx="3" />
      <path d="M7.5 10.500V17M11.5 17v-6.500M11.5 13.500a2.5 2.5 0 0 1 5 0V17" />
      <path d="M7.5 7.300v.1" strokeWidth="2.4" />
    </>
  ),
  youtube: (
    <>
      <rect x="2.5" y="5" width="19" height="14" rx="4" />
      <path d="m10 9 5 3-5 3z" />
    </>
  ),
  tiktok: <path d="M14 3v12.500A4.5 4.5 0 1 1 9.5 11M14 3c.3 3 2.2 5 5.5 5.2" />,
  x: <path d="M4 4h4.200L20 20h-4.200zM19 4l-6.3 6.900M5 20l6.3-6.9" />,
  gmail: (
    <path d="M3 19V6.500c0-1.5 1.7-2.3 2.9-1.400L12 9.700l6.1-4.600c1.2-.9 2.9-.1 2.9 1.400V19h-4v-8.500l-5 3.8-5-3.800V19z" />
  ),
  drive: <path d="M8.5 4h7L22 15l-3.5 5.500h-13L2 15zM8.5 4 15 15h7M15.5 4 5.5 20.500M2 15h13" />,
  dropbox: (
    <path d="m7 3.5 5 3.3-5 3.300L2 6.800zM17 3.500l5 3.3-5 3.3-5-3.300zM7 10.100l5 3.3-5 3.3-5-3.300zM17 10.100l5 3.3-5 3.3-5-3.300zM7.5 18.5 12 21.300l4.5-2.8" />
  ),
  onedrive: <path d="M6.5 18.500a4.3 4.3 0 0 1-.6-8.5 6 6 0 0 1 11-1.4 5 5 0 0 1 .6 9.900z" />,
};
const mailIcon = (
  <>
    <rect x="2.5" y="5" width="19" height="14" rx="2.5" />
    <path d="m3 7 9 6.500L21 7" />
  </>
);

/** Icon of a network or service. Its name has to be shown beside it. */
export function NetworkIcon({ name, framed }: { name: string; framed?: boolean }) {
  return (
    <span className={css.icon} data-framed={framed || undefined} aria-hidden>
      <svg viewBox="0 0 24 24" fill="none" stroke="currentColor">
        {networkIcons[name] ?? mailIcon}
      </svg>
    </span>
  );
}
