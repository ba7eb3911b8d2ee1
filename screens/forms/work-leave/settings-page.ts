/*
 * Describes the favourites page to the shell as plain data: its address, texts, place under
 * '/misc' and required right.
 */
import { IconStar } from '@tabler/icons-react';
import { text } from '../../data/text.ts';
import type { Feature } from '../../shell/feature.ts';
import { hubGroups } from '../../shell/hub-groups.ts';

export const workLeaveSettingsPage: NonNullable<Feature['pages']>[number] = {
  path: '/settings/patient-layout/work-leave-certificate',
  title: text('pages.workLeaveFavourites', 'Incapacité de travail'),
  about: text('about.workLeaveFavourites', 'Les diagnostics favoris du certificat'),
  icon: IconStar,
  under: '/misc',
  group: hubGroups.record,
  order: 86,
  needs: 'settings.access',
  // Imported on demand, so listing the page doesn't pull in its component.
  load: async () => (await import('./favourites-page.tsx')).WorkLeaveFavouritesPage,
};
