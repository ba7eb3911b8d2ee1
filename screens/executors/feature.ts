/*
 * Registers the page for AI programs, a demo step and a settings tab with the shell and the tasks
 * screens. The page and the tab are given as load functions, so only their labels and places are
 * needed up front.
 */
import { IconPlugConnected } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { taskSettingsTabs } from '../tasks/extension-points.ts';
import { refusals } from './refusals.ts';

export const executors = defineFeature({
  pages: [
    {
      path: '/misc/mcp',
      title: text('miscPage.mcp', 'Programmes d’IA'),
      about: text('about.mcp', 'Connecter un programme d’IA de cet ordinateur'),
      icon: IconPlugConnected,
      group: hubGroups.program,
      under: '/misc',
      order: 235,
      // The dynamic import defers the page's module until load is called, and the promise resolves
      // to the component itself, not to the module.
      load: async () => (await import('./mcp/mcp-page.tsx')).McpPage,
    },
  ],
  refusals,
  extensions: [
    demoSteps.add({ step: 'executors', label: text('demo.executors', 'Leur IA') }),
    taskSettingsTabs.add({
      tab: 'ai',
      label: text('tasks.board.setAi', 'IA'),
      load: async () => (await import('./settings/executors-tab.tsx')).ExecutorsTab,
    }),
  ],
});
