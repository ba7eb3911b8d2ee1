/*
 * Adds the help button and panel to the shell's extension points, importing each component only
 * when its `load` runs.
 */
import { accountOverlays, headerMenus } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';

/**
 * Distinct from the `help` in help.ts, which holds the open state that the button reads and
 * toggles.
 */
export const help = defineFeature({
  extensions: [
    headerMenus.add({ load: async () => (await import('./help-button.tsx')).HelpButton }),
    accountOverlays.add({ load: async () => (await import('./help-panel.tsx')).HelpPanel }),
  ],
});
