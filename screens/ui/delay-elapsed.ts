import { useEffect, useState } from 'react';

/** False for so many milliseconds, then true: what passes quickly needn't show at all. */
export function useDelayElapsed(after: number): boolean {
  const [hasElapsed, setElapsed] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setElapsed, after, true);
    return () => clearTimeout(timer);
  }, [after]);
  return hasElapsed;
}
