import { defineFeature } from '../core/feature.ts';
import { readRecordPart } from './record/record-part.ts';
import { flushUsageLog, pruneAiDictationLog } from './usage-log/log-files.ts';

export const ai = defineFeature({
  operations: { 'read-record-part': readRecordPart },
  jobs: [{ name: 'remove old AI usage', when: '20 4 * * *', run: () => pruneAiDictationLog() }],
  start: () => void pruneAiDictationLog(),
  stop: flushUsageLog,
});
