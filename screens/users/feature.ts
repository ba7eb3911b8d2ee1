/*
 * Registers the user management page with the shell, together with its refusal texts, a demo step
 * and a header menu. The page and the menu component are imported inside their load functions, so
 * importing this definition does not pull in their code before load is called.
 */
import { IconKey } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { demoSteps, headerMenus } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { refusals } from './refusals.ts';

export const users = defineFeature({
  pages: [
    {
      path: '/practice/users',
      title: text('userManagement.title', 'Personnes et mots de passe'),
      icon: IconKey,
      group: hubGroups.practice,
      about: text('about.users', 'Qui a accès, et à quoi'),
      under: '/practice',
      atStart: {},
      order: 140,
      load: async () => (await import('./users-page.tsx')).PracticeUsersPage,
    },
  ],
  refusals,
  extensions: [
    demoSteps.add({ step: 'users', label: text('demo.users', 'Deux médecins et une secrétaire') }),
    headerMenus.add({ load: async () => (await import('./signed-in-people.tsx')).SignedInPeopleMenu }),
  ],
});
