/*
 * Shows a tag button that turns a patient into label text and then prints it or opens a preview. A
 * click starts one mutation, which gathers the text and the printer configuration; the stored
 * "print at once" setting then decides between direct printing and the dialog. The dialog element
 * itself is kept in state and rendered beside the button until it closes.
 */
import { ActionIcon, Tooltip } from '@mantine/core';
import { IconTag } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { type ReactNode, use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { addressLines, joined } from '#shared/documents/people.ts';
import { notifyError } from '../../data/notifications.ts';
import { fetchAnswer, WindowDoctor } from '../../data/operations.ts';
import type { Patient } from '../../patients/current-patient.ts';
import { useHeaderDisplay } from '../../patients/open/patient-facts.tsx';
import { buildPatientCopyText } from '../page/copy-button.tsx';
import { useRecordStore } from '../store/record.ts';

/** Prints the doctor's copy template on a label. The doctor chooses whether it stands in the header or the footer. */
export function PatientLabelButton({ patient, place }: { patient: Patient; place: 'header' | 'footer' }) {
  const { t } = useTranslation();
  const doctor = use(WindowDoctor);
  const store = useRecordStore(patient.id);
  const { showPrintButton, showPrintButtonInHeader, copyTemplate } = useHeaderDisplay();
  const [dialog, setDialog] = useState<ReactNode>(null);
  const print = useMutation({
    async mutationFn() {
      // The dialog and the printing code load on the first click, in parallel with the data. If
      // one of the four fails, nothing is printed and the error is shown.
      const [text, config, { PatientLabelPrintModal }, { printLabelAsStored }] = await Promise.all([
        copyTemplate.trim() ? buildPatientCopyText(store, patient, copyTemplate) : usualLabel(patient),
        fetchAnswer('get-printers-config', {}, doctor),
        import('./label-modal.tsx'),
        import('./print-label.ts'),
      ]);
      // Without a text there is neither a print nor a dialog.
      if (text === null) return;
      if (config.settings.label.printImmediately) await printLabelAsStored(text, config, doctor);
      else setDialog(<PatientLabelPrintModal text={text} onClose={() => setDialog(null)} />);
    },
    onError: notifyError,
  });
  // With `showPrintButtonInHeader` true, the footer's copy compares true with false and draws
  // nothing. This return must stay below the hooks, which React needs in the same order on every
  // render.
  if (!showPrintButton || showPrintButtonInHeader !== (place === 'header')) return null;
  const label = t('patientLabelPrint.modalTitle', 'Imprimer une étiquette');
  return (
    <>
      <Tooltip label={label}>
        <ActionIcon aria-label={label} onClick={() => print.isPending || print.mutate()}>
          <IconTag size={18} />
        </ActionIcon>
      </Tooltip>
      {dialog}
    </>
  );
}

/**
 * Puts the matricule between the first address line and the rest, unless the patient is flagged
 * `no_matricule`.
 */
function usualLabel(patient: Patient): string {
  const [name, ...address] = addressLines(patient);
  return joined('\n', name, patient.no_matricule ? '' : patient.matricule, ...address);
}
