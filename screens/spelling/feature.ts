/*
 * Registers the spell checker as an account overlay and its settings as an interface section, each
 * imported only when its load function runs.
 */
import { interfaceSections } from '../settings/extension-points.ts';
import { accountOverlays } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';

export const spelling = defineFeature({
  extensions: [
    accountOverlays.add({ load: async () => (await import('./spell-checker.tsx')).SpellChecker }),
    interfaceSections.add({ load: async () => (await import('./settings-section.tsx')).SpellingSection }),
  ],
});
