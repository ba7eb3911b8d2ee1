import i18next from 'i18next';
import type { TaskRecord } from '#shared/tasks/task.ts';
import { notifyFailure, notifySuccess } from '../../data/notifications.ts';
import { upload } from '../../data/operations.ts';

/** Attaches each file by itself, so that a refused one doesn't hold back the others, and tells the outcome. */
export async function attachFiles({ uuid, doctorCode }: TaskRecord, files: readonly File[]): Promise<void> {
  const failed: { name: string; error: unknown }[] = [];
  for (const file of files) {
    const { name } = file;
    await upload('attach-to-task', { uuid, name }, file, { doctor: doctorCode }).catch((error) =>
      failed.push({ name, error }),
    );
  }
  const names = failed.map(({ name }) => name).join(', ');
  if (names)
    notifyFailure(
      i18next.t('tasks.board.filesRefused', 'Pas joint : {{names}}', { names }),
      failed.at(-1)!.error,
    );
  else if (files.length) notifySuccess(i18next.t('tasks.board.filesAdded', 'Les fichiers sont joints.'));
}
