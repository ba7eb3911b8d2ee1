/*
 * Files an incoming document under a patient, either an existing one or one created from the
 * document's own identity data. Both ways end in the same `move-file` action. Creation is split in
 * two: `createPatient` reads the identity XML and opens the prefilled form, and the form's
 * callback later files the document with the new patient's id. A ref carries the file id between
 * the two steps.
 */
import { use, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { decodeText } from '#shared/text.ts';
import { fetchFile } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { fileUrl, useAction, WindowDoctor } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { useOpenPatient } from '../../patients/current-patient.ts';
import { usePatientForm } from '../../patients/form/patient-form.tsx';
import { usePatientTabContextMenu } from '../../patients/open/tab-context-menu.tsx';
import { identityFileOf, type Notice } from './notice.ts';

export type Filing = ReturnType<typeof useFiling>;

/** What the rows and the preview do with a document's patient. Render `dialogs` once. */
export function useFiling() {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const move = useAction('move-file', {
    done: t('notificationsPage.filed', 'Le document est classé dans le dossier.'),
  });
  // A ref, because the form's callback reads it long after `createPatient` has returned, and
  // nothing on screen depends on it.
  const waitingFileId = useRef(0);
  // A colleague may have filed it while the card was being typed.
  const [form, openForm] = usePatientForm((patientId) =>
    move.mutate({ fileId: waitingFileId.current, patientId, before: null }),
  );
  const openPatient = useOpenPatient();
  const { contextMenuFor, menu } = usePatientTabContextMenu();

  const createPatient = async (notice: Notice) => {
    // The caller must offer this only for a notice that has an identity file, since the result is
    // asserted to be present.
    const xml = await fetchFile(fileUrl('read-file', { fileId: identityFileOf(notice)! }, doctor));
    const { parsePatientIdentityXml } = await import('../../patients/form/identity-xml.ts');
    const values = parsePatientIdentityXml(decodeText(new Uint8Array(await xml.arrayBuffer())));
    if (!values)
      throw new ExplainedError(t('notificationsPage.noIdentity', 'Ce résultat ne nomme aucun patient.'));
    // Set only once the identity was read, and before the form opens, so that saving files the
    // right document.
    waitingFileId.current = notice.file_id;
    openForm({ values });
  };
  return {
    dialogs: { form, menu },
    assign: move.mutate,
    createPatient: (notice: Notice) => void createPatient(notice).catch(notifyError),
    /** The props of a button that leads to a record. */
    linkTo: (patientId: number) => ({
      label: t('notificationsPage.goToPatient', 'Ouvrir le dossier'),
      onClick: () => openPatient(patientId),
      onContextMenu: contextMenuFor(() => openPatient(patientId, { inNewTab: true })),
    }),
  };
}
