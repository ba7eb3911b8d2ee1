import { text } from '../data/text.ts';
import { defineFeature } from '../shell/feature.ts';

export const tasks = defineFeature({
  refusals: {
    comment_empty: text('tasks.commentEmpty', 'Écrivez un commentaire, ou joignez un fichier.'),
    task_gone: text('tasks.gone', 'Cette tâche n’existe plus.'),
    task_moving: text(
      'tasks.moving',
      'Cette tâche est en train de passer à un autre médecin. Réessayez dans un instant.',
    ),
    task_part_gone: text(
      'tasks.partGone',
      'Ce tableau, cette colonne ou cette personne n’existe plus. Choisissez de nouveau.',
    ),
    task_scan_partly_filed: text(
      'tasks.scanPartlyFiled',
      'Des pages de ce document sont déjà classées. Classez les autres une à une.',
    ),
    task_title_missing: text('tasks.titleMissing', 'Donnez un titre à la tâche.'),
    task_without_patient: text('tasks.withoutPatient', 'Choisissez d’abord le patient de la tâche.'),
  },
});
