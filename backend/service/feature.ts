import { defineFeature } from '../core/feature.ts';

/** The practice's server as a Windows service, which works on when nobody is signed in at that computer. */
export const service = defineFeature({});
