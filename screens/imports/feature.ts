/*
 * Registers the import pages with the shell: the main one, the one for images, the one for a whole
 * practice, and those that the neighbouring folders contribute. It also joins their refusal texts
 * and adds a demo step. Page components are loaded by dynamic import, so registering them here
 * does not pull in their code.
 */
import { IconFileImport } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { demoSteps } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { holdsData } from '../shell/page.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { gecamedPages, gecamedRefusals } from './gecamed/pages.ts';
import { listPages } from './lists/pages.ts';
import { praxisPages } from './praxis/pages.ts';
import { refusals } from './refusals.ts';
import { tablePages } from './tables/pages.ts';

/**
 * Shared by the main page, the older addresses and the practice page, which therefore all open the
 * same component.
 */
const load = async () => (await import('./import-page.tsx')).ImportPage;
const title = text('miscPage.import', 'Import');

/**
 * The refusals are spread one after the other, so if both sets had the same key, the one from
 * gecamedRefusals would win.
 */
export const imports = defineFeature({
  pages: [
    {
      path: '/misc/import',
      title,
      icon: IconFileImport,
      group: hubGroups.practice,
      about: text('imports.about', 'Reprendre les dossiers d’un autre programme'),
      under: '/misc',
      needs: 'settings.access',
      order: 200,
      load,
    },
    // Addresses that guides and older links name.
    ...[
      '/settings/data-medipro-import',
      '/settings/data-gecamed-import',
      '/settings/data-medicus-import',
      '/settings/data-gestomed-import',
      '/settings/data-praxis-import',
    ].map((path) => ({
      path,
      title,
      under: '/misc',
      needs: 'settings.access' as const,
      // These addresses lead to the same page under the same title as /misc/import, so they report
      // themselves as not listed and only the main entry stands for them.
      useIsListed: () => false,
      load,
    })),
    {
      path: '/settings/data-dbswin-import',
      title: text('dbswinImport.title', 'Images de DS-Win'),
      under: '/misc/import',
      needs: 'settings.access',
      load: async () => (await import('./dbswin/dbswin-page.tsx')).DbswinImportPage,
    },
    ...gecamedPages,
    ...listPages,
    ...praxisPages,
    ...tablePages,
    {
      path: '/settings/practice-import',
      title: text('imports.practiceTitle', 'Importer depuis un autre programme'),
      icon: IconFileImport,
      needs: 'settings.access',
      shownTo: holdsData,
      atStart: {
        offer: text(
          'imports.practiceOffer',
          'Vuzo crée les médecins du cabinet et reprend toutes leurs données.',
        ),
        onlyWithoutDoctor: true,
        isAlone: 'wide',
      },
      load,
    },
  ],
  refusals: { ...refusals, ...gecamedRefusals },
  extensions: [
    demoSteps.add({ step: 'imports', label: text('demo.imports', 'Un export d’un autre programme') }),
  ],
});
