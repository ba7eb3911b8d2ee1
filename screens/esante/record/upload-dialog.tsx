/*
 * Sends a PDF with its metadata to a patient's shared record, either as a new document or in place
 * of `replaced`. A chosen file is checked at once for PDF/A-1b marks, but the result matters only
 * while the metadata describe a patient summary. Submitting goes from the cheap checks to the
 * costly ones and tells the parent only after the upload has succeeded.
 */
import { Text } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  checkPatientSummaryMetadata,
  hasPdfA1bMarkers,
  isPatientSummary,
} from '#shared/esante/upload-rules.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { upload, WindowDoctor } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { FileDrop } from '../../ui/forms/file-drop.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { useCardTask } from '../card/use-card.tsx';
import type { ListedDocument } from './documents-panel.tsx';
import { initialMetadata, MetadataFields } from './metadata-fields.tsx';
import { type SendingProps, useSubject } from './sending.ts';

/** Adds a PDF to the patient's record, or puts it in the place of one of his documents. */
export function UploadDialog({
  patient: { match: _, ...patient },
  replaced,
  onClose,
  onSent,
}: SendingProps & { replaced: ListedDocument | null }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const subject = useSubject();
  const [metadata, setMetadata] = useState(() => initialMetadata(replaced));
  const [file, setFile] = useState<File | null>(null);
  // Null until the first check has ended. It speaks of the file alone, not of the metadata.
  const [isValid, setValid] = useState<boolean | null>(null);
  const send = useCardTask(async (pdf: File) => {
    // `patient` comes without its `match`, which the parameter list takes out so that it isn't
    // sent along. `subject` stays the same when the user tries again. `documentEntryUuid` is
    // undefined for a new document.
    const input = { patient, metadata, subject, documentEntryUuid: replaced?.entryUuid };
    await upload('send-shared-pdf', input, pdf, { doctor });
    // Lets `submit` tell a finished upload from a run that gave no result.
    return true;
  });
  // Worked out on each render. As every PDF is checked when chosen, switching the metadata to a
  // patient summary shows the verdict without choosing the file again.
  const isSummary = isPatientSummary(metadata);
  const check = async (chosen: File) => {
    const result = hasPdfA1bMarkers(new Uint8Array(await chosen.arrayBuffer()));
    setValid(result);
    return result;
  };
  const notArchivable = t(
    'dsp.notPdfA',
    'Ce PDF n’est pas un PDF/A-1b, que le dossier partagé exige pour un résumé patient.',
  );
  // Each way out before the upload has succeeded returns false, and the dialog stays open with
  // file and metadata kept for another try.
  const submit = async () => {
    const explain = (message: string) => {
      notifyError(new ExplainedError(message));
      return false;
    };
    if (!file) return explain(t('dsp.missingFile', 'Choisissez d’abord un fichier PDF.'));
    // Either false or the broken rule, which carries the key and the French text of its message.
    const broken = isSummary && checkPatientSummaryMetadata(metadata);
    if (broken) return explain(t(broken.key, broken.french));
    // The file is read again instead of relying on `isValid`, which may still be null when the
    // user submits before the first check has ended.
    if (isSummary && !(await check(file))) return explain(notArchivable);
    if (!(await send.run(file))) return false;
    notifySuccess(t('dsp.sent', 'Le document est dans le dossier partagé du patient.'));
    onSent();
  };
  return (
    <Dialog
      size="form"
      title={
        replaced
          ? t('dsp.replaceTitle', 'Remplacer « {{title}} »', { title: replaced.title })
          : t('dsp.upload', 'Ajouter un PDF')
      }
      onClose={onClose}
      isBusy={send.isRunning}
    >
      <Form
        submit={replaced ? t('dsp.replaceSubmit', 'Remplacer') : t('dsp.uploadSubmit', 'Envoyer')}
        onSubmit={submit}
        onCancel={onClose}
        isChanged={file !== null}
      >
        <Text>
          {t('dsp.forPatient', 'Dossier partagé de {{name}}', {
            name: `${patient.firstname} ${patient.lastname}`,
          })}
        </Text>
        <FileDrop
          label={t('dsp.pdf', 'Document PDF')}
          description={
            isSummary &&
            t('dsp.summaryFile', 'Un résumé patient doit être un PDF/A-1b. Ses codes sont fixés d’avance.')
          }
          error={isSummary && isValid === false && notArchivable}
          file={file}
          ending=".pdf"
          most={50}
          onChange={(chosen) => {
            setFile(chosen);
            void check(chosen);
            // A title that is already there is kept. Otherwise the file name without its ending is
            // proposed, so "Bilan.PDF" gives "Bilan".
            if (!metadata.documentTitle)
              setMetadata({ ...metadata, documentTitle: chosen.name.replace(/\.pdf$/i, '') });
          }}
        />
        {isSummary && isValid && <Text c="green">{t('dsp.isPdfA', 'Ce fichier est un PDF/A-1b.')}</Text>}
        <MetadataFields metadata={metadata} onChange={setMetadata} />
      </Form>
    </Dialog>
  );
}
