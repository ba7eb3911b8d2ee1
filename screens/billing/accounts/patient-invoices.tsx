/*
 * Lists a patient's invoices in a table, loaded by the patient's id. An invoice can belong to
 * several days, so a row is tinted when its `days` include the given one; its creation date plays
 * no part in that. The same table also comes in a titled panel, which passes no day.
 */
import { Paper, Table, Title } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedMoment } from '#shared/dates.ts';
import { useAnswer } from '../../data/operations.ts';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { shownAmount } from '../history/amounts.ts';
import { StatusMark } from '../history/status-mark.tsx';
import { ActCodes } from './act-codes.tsx';

interface Props {
  /**
   * Also the input of the query, so a change of patient asks for that patient's invoices.
   */
  patientId: number;
  /** The invoices that concern this day are highlighted. */
  day?: string;
}

/** A patient's invoices at a glance, newest first. */
export function PatientInvoices({ patientId, day = '' }: Props) {
  const { t } = useTranslation();
  // The answer wraps the list in an object, while Answered takes the list itself as `data`. The
  // spread keeps the other fields of the query, and `data` stays undefined until there is an
  // answer. The rows keep the order in which they arrive, as nothing is sorted here.
  const overview = useAnswer('get-patient-invoices-overview', { patientId });
  return (
    <Answered
      by={{ ...overview, data: overview.data?.invoices }}
      empty={<Empty>{t('consultationsInvoices.noInvoices', 'Ce patient n’a pas encore de facture.')}</Empty>}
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
              <Table.Tr key={key} bg={days.includes(day) ? 'var(--mantine-primary-color-light)' : undefined}>
                <Table.Td>{printedMoment(createdAt)}</Table.Td>
                <Table.Td>{number ?? '—'}</Table.Td>
                <Table.Td fw={600}>
                  <ActCodes codes={codes} />
                </Table.Td>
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
  );
}

/**
 * Goes without a day, so it serves where no particular day is being looked at.
 */
export function PatientInvoicesSection({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  return (
    <Paper p="lg">
      <Title order={2} mb="sm">
        {t('rail.invoiceHistory', 'Factures')}
      </Title>
      <PatientInvoices patientId={patientId} />
    </Paper>
  );
}
