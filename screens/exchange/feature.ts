/*
 * Declares the data exchange page to the shell, together with the French texts for what its
 * requests may refuse. The page's entry carries its path, its place among the other pages, the
 * conditions for showing it and a loader for its component. The refusal texts are keyed by code,
 * and the export form draws on the same texts when it checks the password itself. Some contain
 * placeholders, such as {{reason}} or {{version}}, which need a value from whoever shows the text.
 */
import { IconTransfer } from '@tabler/icons-react';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';
import { holdsData } from '../shell/page.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

/**
 * The comparison with true turns the undefined of a pending or failed query into false, so the
 * page counts as unavailable until the status says otherwise.
 */
const useIsAvailable = (): boolean => useAnswer('get-exchange-status', {}).data?.available === true;

/**
 * useIsListed receives the hook itself, uncalled, because a hook can run just during a render. It
 * comes on top of needs and shownTo, which are conditions of their own. The keys under refusals
 * are matched as text, so a renamed code must be renamed here too.
 */
export const exchange = defineFeature({
  pages: [
    {
      path: '/misc/data-exchange',
      title: text('miscPage.dataExchange', 'Export / Import'),
      about: text('dataExchange.about', 'Vos dossiers pour un confrère, ou un fichier reçu de lui'),
      icon: IconTransfer,
      group: hubGroups.practice,
      under: '/misc',
      needs: 'data.exchange',
      shownTo: holdsData,
      useIsListed: useIsAvailable,
      order: 186,
      // The dynamic import fetches the page's module when load is called, not when this one is
      // evaluated, and picks the component out of its named exports.
      load: async () => (await import('./page.tsx')).DataExchangePage,
    },
  ],
  refusals: {
    badPeriod: text(
      'dataExchange.badPeriod',
      'Choisissez une période valable : un début, une fin, ou les deux.',
    ),
    clientMode: text(
      'dataExchange.clientMode',
      'L’échange de données se fait sur le poste qui contient les données.',
    ),
    colleagueBackupFailed: text(
      'dataExchange.colleagueBackupFailed',
      'Les données de {{name}} n’ont pas pu être copiées avant l’import. Rien n’a été importé.',
    ),
    exchange_drive_gone: text(
      'dataExchange.driveGone',
      'Le disque ne répond plus. Vérifiez qu’il est branché, puis recommencez.',
    ),
    exchange_file_too_large: text(
      'dataExchange.fileTooLarge',
      'Ce disque n’accepte pas de fichier de plus de 4 Go. Choisissez un autre disque, ou exportez sans les fichiers.',
    ),
    exchange_not_writable: text(
      'dataExchange.notWritable',
      'Rien ne peut être écrit à cet endroit. Choisissez-en un autre.',
    ),
    exchange_running: text(
      'dataExchange.running',
      'Un autre échange est en cours. Attendez qu’il se termine.',
    ),
    exportFailed: text('dataExchange.exportFailed', 'L’export a échoué : {{reason}}'),
    importBusy: text('dataExchange.importBusy', 'Un import est en cours. Attendez qu’il se termine.'),
    importFailed: text(
      'dataExchange.importFailed',
      'L’import a échoué et n’a rien changé. Transmettez ceci à l’assistance : {{reason}}',
    ),
    newerSchema: text(
      'dataExchange.newerSchema',
      'Ce fichier vient d’une version plus récente de Vuzo ({{version}}). Mettez Vuzo à jour, puis recommencez.',
    ),
    noPreviousExport: text(
      'dataExchange.noPreviousExport',
      'Rien n’a encore été exporté. Exportez d’abord toutes les données.',
    ),
    notAPackage: text('dataExchange.notAPackage', 'Ce fichier n’est pas un échange de données de Vuzo.'),
    passwordTooShort: text(
      'dataExchange.passwordTooShort',
      'Le mot de passe doit avoir au moins 12 caractères.',
    ),
    sessionExpired: text('dataExchange.sessionExpired', 'Ce fichier n’est plus ouvert. Ouvrez-le à nouveau.'),
    unsupportedVersion: text(
      'dataExchange.unsupportedVersion',
      'Cette version de Vuzo ne sait pas lire ce fichier. Mettez Vuzo à jour, puis recommencez.',
    ),
    wrongPackagePassword: text(
      'dataExchange.wrongPackagePassword',
      'Le mot de passe n’est pas le bon, ou le fichier est abîmé.',
    ),
  },
});
