/*
 * Registers two AI operations, one job that prunes the dictation log daily at 04:20 and once at
 * start without waiting, and a flush at stop.
 */
import { defineFeature } from '../core/feature.ts';
import { readFileForAi } from './documents/read-file.ts';
import { readRecordPart } from './record/record-part.ts';
import { flushUsageLog, pruneAiDictationLog } from './usage-log/log-files.ts';

export const ai = defineFeature({
  operations: { 'read-record-part': readRecordPart, 'read-file-for-ai': readFileForAi },
  jobs: [{ name: 'remove old AI usage', when: '20 4 * * *', run: () => pruneAiDictationLog() }],
  start: () => void pruneAiDictationLog(),
  stop: flushUsageLog,
});
