/*
 * Offers a button that puts a text about the patient on the clipboard, and builds that text from
 * the doctor's template. An empty template gives the full name, and one without consultation
 * fields is filled at once from the patient. Otherwise the record and the past consultations are
 * read first, with a notice that the user can close to cancel. A null result means that nothing
 * may be copied, and the user has then either been told why or has cancelled.
 */
import { ActionIcon, Tooltip } from '@mantine/core';
import { notifications } from '@mantine/notifications';
import { IconCopy } from '@tabler/icons-react';
import i18next from 'i18next';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { parseConsultationData } from '#shared/records/consultations.ts';
import { fillTemplateFields, usesConsultations } from '#shared/records/template-fields.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { fetchAnswer } from '../../data/operations.ts';
import type { Patient } from '../../patients/current-patient.ts';
import { useHeaderDisplay } from '../../patients/open/patient-facts.tsx';
import { useRecordStore } from '../store/record.ts';
import type { RecordStore } from '../store/record-store.ts';

/** Copies the doctor's copy template, filled for this patient. */
export function CopyPatientButton({ patient }: { patient: Patient }) {
  const { t } = useTranslation();
  const store = useRecordStore(patient.id);
  const { showCopyButton, copyTemplate } = useHeaderDisplay();
  if (!showCopyButton) return null;
  // On null the clipboard keeps its content and no success is shown. A refused clipboard write
  // rejects and ends in notifyError.
  async function copy() {
    const text = await buildPatientCopyText(store, patient, copyTemplate);
    if (text === null) return;
    await navigator.clipboard.writeText(text);
    notifySuccess(t('patientCopy.copied', 'Copié'));
  }
  const label = t('commonButtons.copy', 'Copier');
  return (
    <Tooltip label={label}>
      <ActionIcon aria-label={label} onClick={() => copy().catch(notifyError)}>
        <IconCopy size={18} />
      </ActionIcon>
    </Tooltip>
  );
}

const WAIT_NOTICE = 'patient-copy';
const WAIT_NOTICE_DELAY = 300;

/** Returns null if the consultations that the template needs can't be read, or if the user stops waiting for them. */
export async function buildPatientCopyText(
  store: RecordStore,
  patient: Patient,
  template: string,
): Promise<string | null> {
  if (!template.trim()) return fullName(patient);
  if (!usesConsultations(template)) return fillTemplateFields(template, patient);
  let isDismissed = false;
  // Reads that take 200 ms end before the notice is due, and finally clears the timer, so it
  // doesn't flash up.
  const timer = setTimeout(() => {
    notifications.show({
      id: WAIT_NOTICE,
      loading: true,
      autoClose: false,
      message: i18next.t(
        'patientCopy.consultationDataLoading',
        'Chargement des données de consultation du patient… La copie ou l’étiquette demandée suivra. Fermez ce message pour l’annuler.',
      ),
      // Hiding the notice in finally can no longer cancel anything, since the returned value has
      // been worked out by then.
      onClose: () => {
        isDismissed = true;
      },
    });
  }, WAIT_NOTICE_DELAY);
  try {
    const [record, rows] = await Promise.all([
      store.load(),
      fetchAnswer('get-consultation-data-by-patient-id', { patientId: patient.id }, store.doctor),
    ]);
    // Loading can succeed with some parts unread. Any such part stops the copy, because a gap in
    // the text would look like nothing noted.
    if (record.failed.length > 0) throw new Error(`unreadable: ${record.failed}`);
    const past = rows.map(({ created_at, data }) => ({ created_at, texts: parseConsultationData(data) }));
    // The current texts are taken after the wait, so what was typed meanwhile is included.
    const consultations = { types: record.consultationDataTypes, current: store.visit.state.texts, past };
    // Closing the notice doesn't stop the reads; it only discards the text here.
    return isDismissed ? null : fillTemplateFields(template, patient, consultations);
  } catch (error) {
    console.error('[record] the copy template was not filled:', error);
    notifications.show({
      color: 'red',
      role: 'alert',
      autoClose: false,
      message: i18next.t(
        'patientCopy.consultationDataError',
        'Les données de consultation reprises dans le modèle de copie n’ont pas pu être chargées : rien n’a été copié ni imprimé, pour ne pas les laisser vides. Vérifiez la connexion au serveur et rouvrez le dossier du patient.',
      ),
    });
    return null;
  } finally {
    clearTimeout(timer);
    notifications.hide(WAIT_NOTICE);
  }
}
