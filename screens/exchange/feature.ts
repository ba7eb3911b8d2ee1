import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';

export const exchange = defineFeature({
  refusals: {
    badPeriod: text(
      'dataExchange.badPeriod',
      'Choisissez une période valable : un début, une fin, ou les deux.',
    ),
    clientMode: text(
      'dataExchange.clientMode',
      'L’échange de données se fait sur le poste qui contient les données.',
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
    noPreviousExport: text(
      'dataExchange.noPreviousExport',
      'Rien n’a encore été exporté. Exportez d’abord toutes les données.',
    ),
    passwordTooShort: text(
      'dataExchange.passwordTooShort',
      'Le mot de passe doit avoir au moins 12 caractères.',
    ),
  },
});
