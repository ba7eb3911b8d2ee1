import { defineFeature } from '../core/feature.ts';
import { esanteSignInOperations } from './operations.ts';

export const esante = defineFeature({
  operations: esanteSignInOperations,
});
