import { defineFeature } from '../core/feature.ts';
import { readRecordPart } from './record/record-part.ts';

export const ai = defineFeature({
  operations: { 'read-record-part': readRecordPart },
});
