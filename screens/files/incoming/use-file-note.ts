import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, queryClient, useRequest } from '../../data/operations.ts';
import type { Notice } from './notice.ts';

interface Values {
  title: string;
  description: string;
  /** 0 for no label. */
  contentType: number;
  patientId: number | null;
  isRead: boolean;
  ocr?: { fileId: number; content: string };
}
type Changes = Partial<Values>;

export type FileNote = ReturnType<typeof useFileNote>;

/**
 * The edits of an incoming document, over its stored values. Only what was edited is saved, so that a change from
 * another workstation is neither overwritten nor takes away what is being typed.
 */
export function useFileNote(notice: Notice, file: AnswerOf<'get-file'>) {
  const { t } = useTranslation();
  const request = useRequest();
  const stored: Values = {
    title: file.title ?? '',
    description: file.description ?? '',
    contentType: file.content_type ?? 0,
    patientId: notice.patient_id,
    isRead: notice.read_at !== null,
  };
  const [edits, setEdits] = useState<Changes>({});
  const changes = differences(edits, stored);
  const isChanged = Object.keys(changes).length > 0;

  const fileId = file.id;
  const saving = useMutation({
    async mutationFn({ ocr, patientId, isRead, ...details }: Changes) {
      if (ocr) await request('set-file-content', ocr);
      if (Object.keys(details).length > 0) await request('update-file', { fileId, ...details });
      if (patientId !== undefined) await request('move-file', { fileId, patientId });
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
    onError: notifyError,
  });
  return {
    values: { ...stored, ...edits },
    change: (edit: Changes) => setEdits((now) => ({ ...now, ...edit })),
    isChanged,
    isSaving: saving.isPending,
    save: () => isChanged && !saving.isPending && saving.mutate(changes),
  };
}

const differences = (edits: Changes, from: Changes): Changes =>
  Object.fromEntries(Object.entries(edits).filter(([key, value]) => value !== from[key as keyof Values]));
