import { defineFeature } from '../core/feature.ts';
import { imagingOperations } from './operations.ts';

export const imaging = defineFeature({
  operations: imagingOperations,
});
