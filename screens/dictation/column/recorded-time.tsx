/*
 * Shows the recorded time as minutes and seconds, and renders again each second while the
 * recording runs.
 */
import { useEffect, useState } from 'react';
import { type Conversation, recordedTime } from '../engine/dictation.ts';

/** "12:05" */
export function RecordedTime({ conversation }: { conversation: Conversation }) {
  // The count itself is unused; changing it forces the render that reads the time anew.
  const [, tick] = useState(0);
  const isRunning = conversation.runningSince !== null;
  useEffect(() => {
    if (!isRunning) return;
    const timer = setInterval(() => tick((count) => count + 1), 1000);
    return () => clearInterval(timer);
  }, [isRunning]);
  // 725,000 ms give 725 seconds, shown as "12:05". Minutes don't roll over into hours, so 75
  // minutes read "75:00".
  const seconds = Math.floor(recordedTime(conversation) / 1000);
  return <span>{`${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`}</span>;
}
