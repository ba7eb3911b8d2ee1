import { useRef, useState } from 'react';

export type Operation = 'refresh' | 'save' | 'send' | 'campaign';

/** Runs the page's operations one at a time. One that is started meanwhile does nothing. */
export function useOneAtATime() {
  const isTaken = useRef(false);
  const [running, setRunning] = useState<Operation | null>(null);
  async function run(operation: Operation, work: () => Promise<unknown>): Promise<void> {
    if (isTaken.current) return;
    isTaken.current = true;
    setRunning(operation);
    try {
      await work();
    } finally {
      isTaken.current = false;
      setRunning(null);
    }
  }
  return [running, run] as const;
}
