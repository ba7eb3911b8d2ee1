import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fileDetailsOf, type StoredFileDetails } from '#shared/files/file-details.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, queryClient, useRequest } from '../../data/operations.ts';
import { useRecordEdits } from '../../ui/edit/use-record-edit.ts';
import { useDescribedFileField } from '../file-conflicts.ts';
import type { Notice } from './notice.ts';

interface Values {
  title: string;
  description: string;
  /** 0 for no label. */
  contentType: number;
  patientId: number | null;
  isRead: boolean;
  /** The recognised text, and the stored one as it was when the typing began. */
  ocr?: { fileId: number; content: string; begun: { content: string | null } };
}
type Changes = Partial<Values>;

const columns = { title: 'title', description: 'description', contentType: 'content_type' } as const;
const columnsOf = (edit: Changes) =>
  Object.entries(columns).flatMap(([key, column]) => (key in edit ? column : []));
const detailsOf = ({ title, description, content_type }: StoredFileDetails) => ({
  title: title ?? '',
  description: description ?? '',
  contentType: content_type ?? 0,
});

export type FileNote = ReturnType<typeof useFileNote>;

/**
 * The edits of an incoming document, over its stored values. Only what was edited is saved, so that a change from
 * another workstation is neither overwritten nor takes away what is being typed.
 */
export function useFileNote(notice: Notice, file: AnswerOf<'get-file'>) {
  const { t } = useTranslation();
  const request = useRequest();
  const stored: Values = {
    ...detailsOf(file),
    patientId: notice.patient_id,
    isRead: notice.read_at !== null,
  };
  const [edits, setEdits] = useState<Changes>({});
  const changes = differences(edits, stored);
  const isChanged = Object.keys(changes).length > 0;
  /** The file as it was when the typing began, field by field: until then, a field follows the stored one. */
  const [begun, setBegun] = useState(fileDetailsOf(file));
  /** With whom the document was when another patient was chosen. */
  const [before, setBefore] = useState(notice.patient_id);
  const change = (edit: Changes) => {
    if ('patientId' in edit) setBefore(notice.patient_id);
    const typed = columnsOf(changes);
    if (columnsOf(edit).some((column) => !typed.includes(column))) {
      const earlier = Object.fromEntries(typed.map((column) => [column, begun[column]]));
      setBegun({ ...fileDetailsOf(file), ...earlier });
    }
    setEdits((now) => ({ ...now, ...edit }));
  };
  const saveText = useRecordEdits('set-file-content');
  const saveDetails = useRecordEdits('update-file');
  const describe = useDescribedFileField();

  const fileId = file.id;
  const saving = useMutation({
    async mutationFn({ ocr, patientId, isRead, ...details }: Changes) {
      if (ocr) {
        await saveText(
          {
            record: ocr.begun,
            read: ({ content }) => ({ content: content ?? '' }),
            write: ({ content }) => ({ fileId: ocr.fileId, content }),
            describe,
          },
          { content: ocr.content },
        );
      }
      if (Object.keys(details).length > 0) {
        await saveDetails(
          {
            record: begun,
            read: detailsOf,
            write: (values, start) => ({ fileId, ...differences(values, start!) }),
            describe,
          },
          { ...detailsOf(begun), ...details },
        );
      }
      if (patientId !== undefined) await request('move-file', { fileId, patientId, before });
      // Last, so that a document that couldn't be filed stays among the new ones.
      if (isRead !== undefined)
        await request('mark-notifications', { ids: [notice.notification_id], isRead });
      await Promise.all(
        [['get-file'], ['get-notification-rows', { ids: [notice.notification_id] }]].map((queryKey) =>
          queryClient.invalidateQueries({ queryKey }),
        ),
      );
    },
    onSuccess(_, saved) {
      setEdits((now) => differences(now, saved));
      notifySuccess(
        saved.ocr
          ? t('notificationsPage.ocrSaved', 'Le texte reconnu est enregistré.')
          : t('notificationsPage.noteSaved', 'Le document est enregistré.'),
      );
    },
    onError(error) {
      notifyError(error);
      // The page shows by now who has it.
      setBefore(notice.patient_id);
    },
  });
  return {
    values: { ...stored, ...edits },
    change,
    isChanged,
    isSaving: saving.isPending,
    save: () => isChanged && !saving.isPending && saving.mutate(changes),
  };
}

const differences = (edits: Changes, from: Changes): Changes =>
  Object.fromEntries(Object.entries(edits).filter(([key, value]) => value !== from[key as keyof Values]));
