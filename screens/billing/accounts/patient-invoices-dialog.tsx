import { Button, Group, Table } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { printedMoment } from '#shared/dates.ts';
import { fullName } from '#shared/documents/people.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { numberOf } from '../../patients/search/patient-line.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { Answered, Empty } from '../../ui/states.tsx';
import { shownAmount } from '../history/amounts.ts';
import { StatusMark } from '../history/status-mark.tsx';

interface Props {
  patient: AnswerOf<'get-day-consultations-invoices'>['rows'][number]['patient'];
  /** The invoices that concern this day are highlighted. */
  day: string;
  onClose(): void;
}

export function PatientInvoicesDialog({ patient, day, onClose }: Props) {
  const { t } = useTranslation();
  const overview = useAnswer('get-patient-invoices-overview', { patientId: patient.id });
  return (
    <Dialog onClose={onClose} size="wide" title={`${fullName(patient)} · ${numberOf(patient)}`}>
      <Answered
        by={{ ...overview, data: overview.data?.invoices }}
        empty={
          <Empty>{t('consultationsInvoices.noInvoices', 'Ce patient n’a pas encore de facture.')}</Empty>
        }
      >
        {(invoices) => (
          <Table>
            <Table.Thead>
              <Table.Tr>
                <Table.Th>{t('consultationsInvoices.date', 'Date')}</Table.Th>
                <Table.Th>{t('consultationsInvoices.number', 'N°')}</Table.Th>
                <Table.Th>{t('consultationsInvoices.codes', 'Actes')}</Table.Th>
                <Table.Th ta="end">{t('dashboard.total', 'Total')}</Table.Th>
                <Table.Th>{t('customInvoicesPage.status', 'État')}</Table.Th>
              </Table.Tr>
            </Table.Thead>
            <Table.Tbody>
              {invoices.map(({ key, createdAt, number, codes, totalAmount, status, days }) => (
                <Table.Tr
                  key={key}
                  bg={days.includes(day) ? 'var(--mantine-primary-color-light)' : undefined}
                >
                  <Table.Td>{printedMoment(createdAt)}</Table.Td>
                  <Table.Td>{number ?? '—'}</Table.Td>
                  <Table.Td fw={600}>{codes.join('+')}</Table.Td>
                  <Table.Td ta="end">{shownAmount(totalAmount)} €</Table.Td>
                  <Table.Td>
                    <StatusMark status={status} />
                  </Table.Td>
                </Table.Tr>
              ))}
            </Table.Tbody>
          </Table>
        )}
      </Answered>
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
