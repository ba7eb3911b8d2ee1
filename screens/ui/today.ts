import { useEffect, useState } from 'react';
import { localDay } from '#shared/dates.ts';

/** Today, also in a window that stays open overnight. */
export function useToday(): string {
  const [today, setToday] = useState(() => localDay());
  useEffect(() => {
    const look = setInterval(() => setToday(localDay()), 10_000);
    return () => clearInterval(look);
  }, []);
  return today;
}
