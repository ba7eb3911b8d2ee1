/*
 * Shows one patient's invoices in a wide dialog titled with the patient's name and number. The
 * table loads its own data from the patient's id, and the day is merely handed on to it. The
 * button below leads to the invoice history and passes a filter on this patient as router state,
 * so the filter does not appear in the address.
 */
import { Button, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { fullName } from '#shared/documents/people.ts';
import type { AnswerOf } from '../../data/operations.ts';
import { numberOf } from '../../patients/search/patient-line.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { PatientInvoices } from './patient-invoices.tsx';

interface Props {
  /**
   * Typed after a row of the day's list, so that such a row's patient fits here as it is.
   */
  patient: AnswerOf<'get-day-consultations-invoices'>['rows'][number]['patient'];
  /** The invoices that concern this day are highlighted. */
  day: string;
  onClose(): void;
}

export function PatientInvoicesDialog({ patient, day, onClose }: Props) {
  const { t } = useTranslation();
  return (
    <Dialog onClose={onClose} size="wide" title={`${fullName(patient)} · ${numberOf(patient)}`}>
      <PatientInvoices patientId={patient.id} day={day} />
      <Group justify="end" mt="md">
        <Button
          variant="default"
          component={Link}
          to="/invoices/history"
          state={{ filters: [{ id: 'patient_id', value: patient.id }] }}
        >
          {t('consultationsInvoices.openInvoiceManagement', 'Ouvrir dans l’historique')}
        </Button>
      </Group>
    </Dialog>
  );
}
