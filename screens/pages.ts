import { IconSettings } from '@tabler/icons-react';
import type { Page } from './frame/page.ts';
import { text } from './ui/text.ts';

/** Every page of the application. They stand on the rail and on the hubs in this order. */
export const pages: readonly Page[] = [
  {
    path: '/misc',
    title: text('pages.misc', 'Réglages et outils'),
    icon: IconSettings,
    rail: { label: text('rail.misc', 'Réglages') },
    needs: 'settings.access',
    load: async () => (await import('./frame/misc-page.tsx')).MiscPage,
  },
  {
    path: '/settings/interface',
    title: text('pages.interface', 'Interface'),
    under: '/misc',
    load: async () => (await import('./frame/interface-settings-page.tsx')).InterfaceSettingsPage,
  },
];
