import i18next from 'i18next';
import type { MessageRef } from '#shared/mail/mail.ts';
import { fetchFile } from '../data/bridge.ts';
import { notifySuccess } from '../data/notifications.ts';
import { fileUrl, upload } from '../data/operations.ts';

/** A message, and the doctor in whose mailbox it is. */
export interface MessagePlace {
  doctor: string;
  ref: MessageRef;
}

export const attachmentUrl = ({ doctor, ref }: MessagePlace, partId: string): string =>
  fileUrl('mail-attachment', { ref, partId }, doctor);

/** Saves an attachment or a whole message where the user chooses. */
export async function download(
  operation: 'save-mail-attachment' | 'save-mail-source',
  name: string,
  url: string,
  doctor: string,
): Promise<void> {
  const saved = await upload(operation, { name: name.slice(0, 200) }, await fetchFile(url), { doctor });
  if (saved.success)
    notifySuccess(
      i18next.t('mail.fileSaved', '{{name}} est enregistré.', { name: saved.filePath.split(/[/\\]/).at(-1) }),
    );
}
