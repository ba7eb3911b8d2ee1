/*
 * Shows a patient picker and creates a draft prescription as soon as a patient is chosen, so there
 * is no submit step. The picker and the patient form, which opens prefilled with the typed search,
 * both report to the same callback. Once the draft exists, this dialog closes and the draft opens
 * in its own.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../../data/operations.ts';
import { valuesFromSearch } from '../../patients/form/card-values.ts';
import { usePatientForm } from '../../patients/form/patient-form.tsx';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { openHealthNetModal } from '../modals.ts';

/** Asks for whom a prescription is, and opens its draft. */
export function NewPrescriptionDialog({ onClose }: { onClose(): void }) {
  const { t } = useTranslation();
  const [patientId, setPatientId] = useState<number | null>(null);
  const create = useAction('create-healthnet-ordonnance', {
    onSuccess(draft) {
      onClose();
      openHealthNetModal('ordonnance', { patientId: draft.patientId, ordonnanceId: draft.id, isNew: true });
    },
  });
  const choose = (chosen: number | null) => {
    setPatientId(chosen);
    // A cleared picker passes null, which empties the field and creates nothing.
    if (chosen) create.mutate({ patientId: chosen });
  };
  const [form, openForm] = usePatientForm(choose);
  return (
    <Dialog title={t('healthNet.list.newOrdonnance', 'Nouvelle ordonnance')} onClose={onClose}>
      <PatientPicker
        label={t('healthNet.list.patient', 'Patient')}
        data-autofocus
        value={patientId}
        onChange={choose}
        onCreate={(typed) => openForm({ values: valuesFromSearch(typed) })}
      />
      {form}
    </Dialog>
  );
}
