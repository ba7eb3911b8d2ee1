/*
 * Connects the upload queue to the page that started it: messages report the outcome, and the
 * first stored file may open in a preview. Uploads can outlast the page, so a mutable `page`
 * object tells the late callbacks whether it is still open and whether the user has typed since.
 */
import { useWindowEvent } from '@mantine/hooks';
import { use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { isDialogOpen } from '../../ui/pages/awaited-page.ts';
import { RecordPreview } from './record-preview.tsx';
import { uploadFiles } from './uploads.ts';

/** `add` stores files with the patient. `preview` then shows the first one, unless the user has gone on working. */
export function useAddFiles(patientId: number) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const [shownId, setShownId] = useState<number | null>(null);
  // The 0 only fills the input while nothing is to be shown; `enabled` then holds the request
  // back.
  const shown = useAnswer('get-file', { fileId: shownId ?? 0 }, { enabled: shownId !== null }).data;
  // One object for all renders, so the callbacks of a running upload see later changes, and
  // changing it causes no render.
  const page = useRef({ isOpen: true, hasTyped: false }).current;
  useWindowEvent('keydown', () => {
    page.hasTyped = true;
  });
  useEffect(() => {
    // Set again because React's strict mode runs the cleanup once and then repeats the effect.
    page.isOpen = true;
    return () => {
      page.isOpen = false;
    };
  }, [page]);

  const add = (files: readonly File[]) => {
    page.hasTyped = false;
    void uploadFiles({ doctor, patientId }, files, {
      onFailed({ file: { name }, error }) {
        // On the record, the list of uploads says it.
        if (page.isOpen) return;
        notifyWarning(
          `${t('historyColumn.uploadFailed', '« {{name}} » n’a pas été ajouté.', { name })} ${errorText(error)}`,
        );
      },
      onStored(fileIds) {
        if (fileIds.length === 0) return;
        notifySuccess(
          t('historyColumn.uploaded', {
            count: fileIds.length,
            defaultValue_one: 'Le fichier est ajouté au dossier.',
            defaultValue_other: '{{count}} fichiers sont ajoutés au dossier.',
          }),
        );
        // Opens the preview only if all files were stored: with one failure among three, it stays
        // closed.
        if (fileIds.length === files.length && !page.hasTyped && !isDialogOpen()) setShownId(fileIds[0]!);
      },
    });
  };
  const preview = shown && (
    <RecordPreview
      key={shown.id}
      file={{ ...shown, child_file_id: null, child_file_type: null }}
      onClose={() => setShownId(null)}
    />
  );
  return { add, preview };
}
