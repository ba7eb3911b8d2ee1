import { defineFeature } from '../shell/feature.ts';

/** It has no page of its own: the settings page that loads the acts shows `ReferenceLists`. */
export const reference = defineFeature({});
