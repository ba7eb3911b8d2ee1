import type { TaskRecord } from '#shared/tasks/task.ts';
import { upload } from '../../data/operations.ts';

export async function attachFiles({ uuid, doctorCode }: TaskRecord, files: readonly File[]): Promise<void> {
  for (const file of files)
    await upload('attach-to-task', { uuid, name: file.name }, file, { doctor: doctorCode });
}
