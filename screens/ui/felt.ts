import { useEffect, useState } from 'react';

/** False for so many milliseconds, then true: what passes quickly needn't show at all. */
export function useIsFelt(after: number): boolean {
  const [isFelt, setFelt] = useState(false);
  useEffect(() => {
    const timer = setTimeout(setFelt, after, true);
    return () => clearTimeout(timer);
  }, [after]);
  return isFelt;
}
