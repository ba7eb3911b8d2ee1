/*
 * Declares the maintenance page of the database and the texts for the refusals it can meet. The
 * page's code is imported only when `load` is called. The refusals are keyed by the back end's
 * codes, and some have placeholders such as {{seconds}} for values that aren't known here.
 */
import { IconDatabase } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';
import { holdsData } from '../shell/page.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

export const dbEditor = defineFeature({
  pages: [
    {
      path: '/settings/db-editor',
      title: text('dbEditor.title', 'Base de données'),
      icon: IconDatabase,
      group: hubGroups.program,
      about: text('about.dbEditor', 'Pour l’assistance : tables, SQL, journal'),
      under: '/misc',
      needs: 'settings.access',
      // Without a user, `isAdmin` is undefined and the page is shown; a user with `isAdmin` false
      // doesn't see it. In either case the installation must hold data.
      shownTo: (installation) => holdsData(installation) && (installation.user?.isAdmin ?? true),
      order: 985,
      // The page is a named export, so it is picked out of the module here.
      load: async () => (await import('./db-editor-page.tsx')).DbEditorPage,
    },
  ],
  refusals: {
    row_not_unique: text('dbEditor.rowNotUnique', 'Plusieurs lignes ont cette clé. Rien n’a été changé.'),
    sql_failed: text('dbEditor.sqlFailed', 'La base de données a refusé : {{reason}}'),
    sql_several_statements: text(
      'dbEditor.severalStatements',
      'Ce texte contient plusieurs instructions. Rien n’a été changé : exécutez-le comme script.',
    ),
    sql_change_too_slow: text(
      'dbEditor.changeTooSlow',
      'La modification a été arrêtée après {{seconds}} secondes, et rien n’a été changé. Faites-la en plusieurs fois.',
    ),
    sql_too_slow: text(
      'dbEditor.tooSlow',
      'La requête a été arrêtée après {{seconds}} secondes. Demandez moins de lignes.',
    ),
  },
});
