import { text } from '../data/text.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { fileRefusals } from './refusals.ts';

export const files = defineFeature({
  refusals: fileRefusals,
  extensions: [demoSteps.add({ step: 'scans', label: text('demo.scans', 'Le courrier scanné') })],
});
