/*
 * Starts from the contested lines of a memo and creates a new memo from them. The user can correct
 * the date and code of a line or take it out, all in local state. The amounts beside each line are
 * worked out again after each change, but for display only: the action receives just line ids,
 * dates and codes. On success the new memo opens in place of this dialog.
 */
import { ActionIcon, Select, Table } from '@mantine/core';
import { IconTrash } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { actAmountAtDate, netAgain, splitTariff } from '#shared/healthnet/amounts.ts';
import { contestedLines } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo, HealthNetMemoLine } from '#shared/healthnet/records.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { useActPrices } from '../act-prices.ts';
import { openHealthNetModal } from '../modals.ts';
import { AnomalyList } from '../prescription/anomaly-list.tsx';

/** Bills contested lines to the CNS again, corrected. */
export function RebillDialog({ memo, onClose }: { memo: HealthNetMemo; onClose(): void }) {
  const { t } = useTranslation();
  // Empty until the config is answered, so the select has no codes to offer at first.
  const acts = useAnswer('get-healthnet-config', {}).data?.config.acts ?? [];
  // The initializer runs once, on opening. Later renders keep the corrections and don't bring back
  // lines that were taken out.
  const [lines, setLines] = useState(() => contestedLines(memo));
  const rebill = useAction('rebill-healthnet-memo', {
    // The id is that of the memo in the answer, not of the one being corrected here.
    onSuccess({ id: memoId, patientId }) {
      onClose();
      openHealthNetModal('memo', { patientId, memoId });
    },
  });
  // Overwrites only the given fields. The rest of the line, such as its anomalies, is still needed
  // for the row and for `netAgain`.
  const change = (id: number, changes: Partial<HealthNetMemoLine>) =>
    setLines(lines.map((line) => (line.id === id ? { ...line, ...changes } : line)));
  // At least one line must be left to submit, and lines taken out are simply not sent. The date
  // and code handlers ignore an empty value, so a line always has both, and the submit needs no
  // check of its own.
  return (
    <Dialog
      size="wide"
      title={t('healthNet.memo.rebillTitle', 'Facturer à nouveau le mémoire n° {{number}}', {
        number: memo.number,
      })}
      onClose={onClose}
    >
      <Form
        submit={t('healthNet.memo.rebillSave', 'Créer le nouveau mémoire')}
        isComplete={lines.length > 0}
        onSubmit={() =>
          rebill.mutateAsync({
            id: memo.id,
            lines: lines.map(({ id, date, code }) => ({ lineId: id, date, code })),
          })
        }
        onCancel={onClose}
      >
        <Table>
          <Table.Thead>
            <Table.Tr>
              <Table.Th miw="14rem">{t('healthNet.memo.cnsReason', 'Motif de la CNS')}</Table.Th>
              <Table.Th>{t('healthNet.sessions.date', 'Date')}</Table.Th>
              <Table.Th>{t('healthNet.memo.prestation', 'Prestation')}</Table.Th>
              <Table.Th ta="end">{t('healthNet.memo.brut', 'Brut')}</Table.Th>
              <Table.Th ta="end">{t('healthNet.memo.net', 'Net')}</Table.Th>
              <Table.Th />
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {lines.map((line) => (
              <Table.Tr key={line.id}>
                <Table.Td>
                  <AnomalyList anomalies={line.anomalies} />
                </Table.Td>
                <Table.Td>
                  <DateField
                    aria-label={t('healthNet.sessions.date', 'Date')}
                    w="9rem"
                    means="last"
                    value={line.date}
                    onChange={(date) => date && change(line.id, { date })}
                  />
                </Table.Td>
                <Table.Td>
                  <Select
                    aria-label={t('healthNet.memo.prestation', 'Prestation')}
                    w="6rem"
                    allowDeselect={false}
                    data={acts}
                    value={line.code}
                    onChange={(code) => code && change(line.id, { code })}
                  />
                </Table.Td>
                <Amounts line={line} rate={memo.taux} />
                <Table.Td>
                  <ActionIcon
                    aria-label={t('commonButtons.delete', 'Supprimer')}
                    onClick={() => setLines(lines.filter(({ id }) => id !== line.id))}
                  >
                    <IconTrash size={18} />
                  </ActionIcon>
                </Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      </Form>
    </Dialog>
  );
}

/** What the line costs now, and what the CNS still owes of it. */
function Amounts({ line, rate }: { line: HealthNetMemoLine; rate: number }) {
  // May have no value yet, in which case both cells show a dash until the prices are there.
  const prices = useActPrices();
  // The price depends on the day as well as the code, so correcting only the date can change both
  // amounts.
  const tariff = prices && actAmountAtDate(line.code, line.date, prices);
  // Splits the tariff by the rate of the original memo. A missing tariff and one of zero both give
  // null, and so a dash.
  const amounts = tariff ? splitTariff(tariff, rate) : null;
  // The gross amount is the full new price. The net also takes the line into account through
  // `netAgain`, so the two columns can differ by more than the rate.
  return (
    <>
      <Table.Td ta="end">{amounts ? shownAmount(amounts.brut) : '—'}</Table.Td>
      <Table.Td ta="end">{amounts ? shownAmount(netAgain(amounts, line)) : '—'}</Table.Td>
    </>
  );
}
