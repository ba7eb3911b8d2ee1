import { defineFeature } from '../shell/feature.ts';
import { mailRefusals } from './refusals.ts';

export const mail = defineFeature({
  refusals: mailRefusals,
});
