import { IconSettings } from '@tabler/icons-react';
import type { Page } from './frame/page.ts';
import { text } from './ui/text.ts';

/** Every page of the application. The order is the one of the rail and of the hubs. */
export const pages: readonly Page[] = [
  {
    path: '/misc',
    title: text('pages.misc', 'Réglages et outils'),
    icon: IconSettings,
    rail: { label: text('rail.misc', 'Réglages') },
    load: async () => (await import('./frame/misc-page.tsx')).MiscPage,
  },
  {
    path: '/settings/interface',
    title: text('pages.interface', 'Interface'),
    hub: '/misc',
    load: async () => (await import('./frame/interface-settings-page.tsx')).InterfaceSettingsPage,
  },
];
