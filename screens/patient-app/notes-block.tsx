/*
 * Shows the patient's text, how many notes can't be opened, and a button for each attached file.
 * Clicking a button stores that file in `opened`, which brings up a dialog with a preview. From
 * there the file can be saved to the record, and a successful save closes the dialog by clearing
 * `opened`.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import { IconFile, IconPhoto } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { NoteFile } from '#shared/patient-app/notes.ts';
import { fileUrl, useAction } from '../data/operations.ts';
import { DocumentPreview } from '../files/preview/document-preview.tsx';
import type { BlockProps } from '../record/extension-points.ts';
import { Block } from '../record/page/block.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { useConsultationNotes } from './consultation-notes.ts';

/** What the patient wrote and attached in his app before the visit. */
export function ConsultationNotesBlock({ patientId }: BlockProps) {
  const { t } = useTranslation();
  const notes = useConsultationNotes(patientId);
  // Null means no dialog. The dialog is mounted only while a file is set, so each opening starts
  // with a fresh save state.
  const [opened, setOpened] = useState<NoteFile | null>(null);
  return (
    <Block title={t('patientApp.notes', 'Notes du patient')}>
      <Answered by={notes}>
        {({ text, unreadable, files }) => (
          <Stack gap="sm">
            {text && <Text style={{ whiteSpace: 'pre-wrap' }}>{text}</Text>}
            {unreadable > 0 && (
              <Text c="dimmed">
                {t('patientApp.notesUnreadable', {
                  count: unreadable,
                  defaultValue_one: 'Une note ne peut pas être ouverte ici.',
                  defaultValue_other: '{{count}} notes ne peuvent pas être ouvertes ici.',
                })}
              </Text>
            )}
            <Group gap="xs">
              {files.map((file) => (
                <Button
                  key={file.uuid}
                  size="compact-sm"
                  variant="default"
                  leftSection={file.isImage ? <IconPhoto size={14} /> : <IconFile size={14} />}
                  onClick={() => setOpened(file)}
                >
                  {t('patientApp.noteFile', 'Fichier {{type}}', { type: file.type.toUpperCase() })}
                </Button>
              ))}
            </Group>
          </Stack>
        )}
      </Answered>
      {opened && <NoteFileDialog patientId={patientId} file={opened} onClose={() => setOpened(null)} />}
    </Block>
  );
}

function NoteFileDialog(props: { patientId: number; file: NoteFile; onClose(): void }) {
  const { patientId, file, onClose } = props;
  const { t } = useTranslation();
  // Only success closes the dialog. After a failed save it stays open with the same file, and the
  // button can be pressed again.
  const save = useAction('save-consultation-note-file', {
    done: t('patientApp.noteFileSaved', 'Fichier classé dans le dossier'),
    onSuccess: onClose,
  });
  // The preview takes both ids as they are, while saving converts them with `Number`. They must
  // therefore hold numeric text: "12" becomes 12, but text with letters would become NaN.
  const { uuid: fileUuid, noteUuid, type } = file;
  // The preview is handed an address instead of loaded bytes. The note's id goes along with the
  // file's, as it does when saving.
  const address = fileUrl('read-file-preview', { source: 'appointment-note', patientId, noteUuid, fileUuid });
  return (
    <Dialog size="wide" title={t('patientApp.notes', 'Notes du patient')} onClose={onClose}>
      <Stack h="70vh">
        <DocumentPreview bytes={address} name={`note.${type}`} type={type} patientId={patientId} />
        <Group justify="end">
          <Button
            loading={save.isPending}
            onClick={() => save.mutate({ patientId, noteId: Number(noteUuid), fileId: Number(fileUuid) })}
          >
            {t('patientApp.saveNoteFile', 'Classer dans le dossier')}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}
