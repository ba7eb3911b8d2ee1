import { defineFeature } from '../core/feature.ts';

export const online = defineFeature({});

declare module '../core/refusal.ts' {
  interface Refusals {
    online: 'Doctor secret public key not found';
  }
}
