/*
 * Shows one file of a conversation in a preview frame, with its size, sender and time beneath the
 * name. The bytes are addressed by patient account and message id, and that same pair goes along
 * when a copy is kept or the file is put in the record. The sender decides the footer: a patient's
 * file may be filed, a file from the practice may be deleted. Deleting itself is left to the
 * caller.
 */
import { Button, Text } from '@mantine/core';
import { IconDownload } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import type { ChatMessage } from '#shared/chat/chat.ts';
import { printedMoment } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { notifySuccess } from '../data/notifications.ts';
import { fileUrl, useAction } from '../data/operations.ts';
import { DocumentPreview } from '../files/preview/document-preview.tsx';
import { FilePreviewFrame, PreviewButton } from '../files/preview/preview-frame.tsx';
import { useDoctorName, usePermission } from '../shell/context.ts';
import { formatSize } from '../ui/file-size.ts';

interface Props {
  message: ChatMessage;
  doctor: string;
  account: number;
  patientName: string;
  /** The patient's card, to which his file can be filed. */
  cardId: number | null;
  onDelete(id: number): void;
  onClose(): void;
}

/** A file of the conversation. What the patient sent can be filed in his record. */
export function ChatFileDialog({ message, doctor, account, patientName, cardId, onDelete, onClose }: Props) {
  const { t } = useTranslation();
  const doctorName = useDoctorName();
  // Filing needs three things at once: a file from the patient, a card to put it in, and this
  // permission. If one of the last two is missing, the footer of a patient's file stays empty and
  // doesn't fall back to the delete button.
  const mayFile = usePermission('patients.profile');
  // Once this has succeeded its button stays disabled, so the same file can't be filed twice from
  // one open dialog.
  const save = useAction('save-chat-file', {
    doctor,
    done: t('chat.savedToDossier', 'Classé dans le dossier de {{patient}}', { patient: patientName }),
  });
  // The message must carry a file. `MessageBubble` opens the dialog only from the file buttons of
  // its album.
  const { name, size, extension } = message.file!;
  const place = { backendPatientId: account, messageId: message.id };
  const isFromPatient = message.senderRole === 'patient';
  const keepCopy = useAction('save-chat-file-copy', {
    doctor,
    // An answer without `success` isn't an error, but no copy was kept either, so nothing is
    // announced.
    onSuccess: ({ success }) =>
      success && notifySuccess(t('preview.downloaded', 'La copie est enregistrée.')),
  });
  return (
    <FilePreviewFrame
      title={name}
      subtitle={
        <Text c="dimmed">
          {joined(
            ' · ',
            formatSize(size),
            isFromPatient ? patientName : doctorName(doctor),
            message.createdAt && printedMoment(message.createdAt),
          )}
        </Text>
      }
      actions={
        <PreviewButton
          icon={IconDownload}
          label={t('chat.fileDownload', 'Télécharger')}
          loading={keepCopy.isPending}
          onClick={() => keepCopy.mutate({ ...place, name })}
        />
      }
      footer={
        isFromPatient && cardId && mayFile ? (
          <Button
            loading={save.isPending}
            disabled={save.isSuccess}
            onClick={() => save.mutate({ ...place, local_patient_id: cardId })}
          >
            {t('chat.saveToDossier', 'Classer dans le dossier')}
          </Button>
        ) : isFromPatient ? null : (
          <Button
            variant="default"
            onClick={() => {
              // Closes first, so the preview doesn't stay open over a message that is being
              // deleted.
              onClose();
              onDelete(message.id);
            }}
          >
            {t('chat.deleteMessage', 'Supprimer')}
          </Button>
        )
      }
      onClose={onClose}
    >
      <DocumentPreview
        bytes={fileUrl('get-chat-file', place, doctor)}
        name={name}
        type={extension}
        takesFocus
      />
    </FilePreviewFrame>
  );
}
