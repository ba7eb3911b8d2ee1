import i18next from 'i18next';
import { extensionOfName, safePatientFileExtension } from '#shared/files/file-types.ts';
import { notifySuccess } from '../../data/notifications.ts';
import { upload } from '../../data/operations.ts';

/** Saves a file that a patient sent, and that the window holds, where the user chooses. It can't start a program then. */
export async function savePatientFile(name: string, bytes: Blob, doctor: string): Promise<void> {
  const type = safePatientFileExtension(extensionOfName(name));
  const saved = await upload('save-bytes', { name: name.slice(0, 200), type }, bytes, { doctor });
  if (saved.success)
    notifySuccess(
      i18next.t('mail.fileSaved', '{{name}} est enregistré.', { name: saved.filePath.split(/[/\\]/).at(-1) }),
    );
}
