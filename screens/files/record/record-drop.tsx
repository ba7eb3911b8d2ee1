/*
 * Offers two ways of adding files to a record, a drop anywhere on the window and a button, and
 * lists the uploads of the patient. Both ways hand their files to `useAddFiles`, which starts the
 * uploads and gives back a preview to render. The list comes from the shared upload store, so it
 * also shows uploads that were started with the button or before the record was left and opened
 * again.
 */
import {
  ActionIcon,
  Button,
  CloseButton,
  FileButton,
  Group,
  Paper,
  Progress,
  Stack,
  Text,
} from '@mantine/core';
import { useWindowEvent } from '@mantine/hooks';
import { IconUpload } from '@tabler/icons-react';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { notifyWarning } from '../../data/notifications.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { isDialogOpen } from '../../ui/pages/awaited-page.ts';
import classes from './record.module.css';
import { dismissUpload, type Upload, useUploads } from './uploads.ts';
import { useAddFiles } from './use-add-files.tsx';

/** Takes the files that are dropped anywhere on a record, and shows the progress of the patient's uploads. */
export function RecordDrop({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  const patient = usePatient(patientId).data;
  // Filtered by doctor as well as by patient, because the store holds the uploads of all records.
  const uploads = useUploads({ doctor: use(WindowDoctor), patientId });
  const { add, preview } = useAddFiles(patientId);
  const isOver = useDroppedFiles(add);
  return (
    <>
      {isOver && (
        <Stack className={classes.dropZone} gap="xs">
          <IconUpload size={40} />
          <Text size="lg">
            {t('historyColumn.dropFileHere', 'Déposez les fichiers pour les ajouter au dossier')}
          </Text>
          <Text size="xl" fw={600}>
            {patient && fullName(patient)}
          </Text>
        </Stack>
      )}
      {uploads.length > 0 && (
        <Paper className={classes.uploads} shadow="md" p="md">
          {uploads.map((upload) => (
            <UploadLine key={upload.key} upload={upload} onRetry={() => add([upload.file])} />
          ))}
        </Paper>
      )}
      {preview}
    </>
  );
}

/** The history's button that adds files without a drag. */
export function UploadButton({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  // A separate instance from the one in `RecordDrop`, with its own preview, so `preview` has to be
  // rendered here too.
  const { add, preview } = useAddFiles(patientId);
  const label = t('historyColumn.uploadFile', 'Ajouter un fichier');
  return (
    <>
      <FileButton multiple onChange={add}>
        {(button) => (
          <ActionIcon {...button} aria-label={label} title={label}>
            <IconUpload size={18} />
          </ActionIcon>
        )}
      </FileButton>
      {preview}
    </>
  );
}

/**
 * Shows a progress bar until there is an error, then the reason with buttons to retry or dismiss.
 * At a progress of 1 everything is sent but the answer is still due, so the full bar is animated.
 */
function UploadLine({ upload, onRetry }: { upload: Upload; onRetry(): void }) {
  const { t } = useTranslation();
  const { name } = upload.file;
  if (!upload.error) {
    return (
      <div>
        <Text truncate>{name}</Text>
        <Progress value={upload.progress * 100} animated={upload.progress === 1} aria-label={name} />
      </div>
    );
  }
  // A retry starts a new upload with its own key. The failed one has to be dismissed, or its line
  // would stay beside the new one.
  const retry = () => {
    dismissUpload(upload);
    onRetry();
  };
  return (
    <Group wrap="nowrap" gap="xs" role="alert">
      <div className={classes.failure}>
        <Text fw={600} c="var(--mantine-color-error)">
          {t('historyColumn.uploadFailed', '« {{name}} » n’a pas été ajouté.', { name })}
        </Text>
        <Text>{errorText(upload.error)}</Text>
      </div>
      <Button variant="default" flex="none" onClick={retry}>
        {t('ui.retry', 'Réessayer')}
      </Button>
      <CloseButton aria-label={t('ui.close', 'Fermer')} onClick={() => dismissUpload(upload)} />
    </Group>
  );
}

/** Returns whether files are being dragged over the window. A field that takes the drop itself comes first. */
function useDroppedFiles(onDrop: (files: File[]) => void): boolean {
  const { t } = useTranslation();
  const [isOver, setOver] = useState(false);
  // Returns whether the record accepts the drag. It ignores drags without files and those that a
  // field has already claimed with `preventDefault`. While a dialog is open, it claims the event
  // but refuses the files.
  const take = (event: DragEvent) => {
    if (!event.dataTransfer?.types.includes('Files') || event.defaultPrevented) return false;
    // Also under a dialog, or the browser would open the file.
    event.preventDefault();
    if (!isDialogOpen()) return true;
    event.dataTransfer.dropEffect = 'none';
    return false;
  };
  // A browser allows a drop only where `dragover` was prevented, so `take` has to run here as well
  // as on the drop.
  useWindowEvent('dragover', (event) => setOver(take(event)));
  // `dragleave` also fires between two elements of the page. Only without a `relatedTarget` has
  // the drag left the window.
  useWindowEvent('dragleave', (event) => event.relatedTarget || setOver(false));
  useWindowEvent('drop', (event) => {
    // Comes before the check, since a drop that a field takes also ends the drag.
    setOver(false);
    if (!take(event)) return;
    const items = [...event.dataTransfer!.items];
    // Two files and a folder give one warning, and the two files are still added. Items that
    // aren't files pass this filter but drop out below, where `getAsFile` returns null.
    const files = items.filter((item) => !item.webkitGetAsEntry()?.isDirectory);
    if (files.length < items.length)
      notifyWarning(
        t('historyColumn.folderDropped', 'Un répertoire ne peut pas être ajouté. Déposez ses fichiers.'),
      );
    onDrop(files.flatMap((item) => item.getAsFile() ?? []));
  });
  return isOver;
}
