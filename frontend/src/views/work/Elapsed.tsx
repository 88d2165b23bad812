import { useEffect, useState } from "react";
import { formatDuration } from "../../texts";

/** Time since a moment, updated every second. */
export function Elapsed({ since }: { since: number }) {
  const [now, setNow] = useState(() => Date.now() / 1000);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now() / 1000), 1000);
    return () => clearInterval(timer);
  }, []);
  return formatDuration(now - since);
}
