import "./BrandSymbol.css";

/** The brand's symbol: a line for the user beside one for the agent, whose dot moves while `working`. */
export function BrandSymbol({ size = 32, working = false }: { size?: number; working?: boolean }) {
  return (
    <svg
      className="symbol"
      data-working={working || undefined}
      width={size}
      height={size}
      viewBox="0 0 64 64"
      aria-hidden="true"
    >
      <path className="symbol-you" d="M6.5 12.5H14a12 12 0 0 1 12 12v32" />
      <path className="symbol-agent" d="M57.5 12.5H50a12 12 0 0 0-12 12V40" pathLength="1" />
      <path className="symbol-agent symbol-dot" d="M38 56.5v.01" />
    </svg>
  );
}
