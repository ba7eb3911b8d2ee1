import { useEffect, useState } from 'react';

/** Returns false for this many milliseconds, then true, so that short waits show nothing. */
export function useDelayElapsed(after: number): boolean {
  const [hasElapsed, setElapsed] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setElapsed, after, true);
    return () => clearTimeout(timer);
  }, [after]);
  return hasElapsed;
}
