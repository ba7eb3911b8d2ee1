/*
 * Shows a fee note as its printed sheet, with the facts about it at the head and the possible
 * actions beside it. The patient's data and the sheet are asked for separately. The memo is looked
 * up in the patient's data by its id, and both the facts and the actions are drawn from that one
 * record.
 */
import { Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { patientAccount } from '#shared/documents/healthnet/patient-account.ts';
import { fullName } from '#shared/documents/people.ts';
import { memoProblem, memoState } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo, HealthNetPatientData } from '#shared/healthnet/records.ts';
import { cents } from '#shared/money.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useAnswer } from '../../data/operations.ts';
import { useToday } from '../../ui/today.ts';
import { AnomalyList } from '../prescription/anomaly-list.tsx';
import { SheetDialog } from '../sheet-dialog.tsx';
import { usePatientWith } from '../use-course.ts';
import { MemoActions } from './memo-actions.tsx';
import { MemoBadge } from './memo-badge.tsx';
import { sessionProblemText } from './session-problem.ts';

interface Props {
  patientId: number;
  memoId: number;
  onClose(): void;
}

/** A fee note as it is printed, with what can be done about it. */
export function MemoDialog({ patientId, memoId, onClose }: Props) {
  const { t } = useTranslation();
  // Serves as the test given to `usePatientWith` and as the lookup below, so both agree on what
  // counts as found.
  const find = ({ memos }: HealthNetPatientData) => memos.find(({ id }) => id === memoId);
  const { data } = usePatientWith(patientId, (found) => !!find(found), onClose);
  // Undefined while the data is loading or holds no such memo. The title then has no number, and
  // neither facts nor actions are rendered.
  const memo = data && find(data);
  const sheet = useAnswer('get-printed-healthnet-memo', { id: memoId });
  // Where `memo` is set, `data` is too, which is what the `data!` assertions rest on. Printing
  // from here records nothing, so `onPrinted` is empty, unlike in the reminder dialog.
  return (
    <SheetDialog
      title={t('healthNet.memo.number', 'Mémoire n° {{number}}', { number: memo?.number ?? '' })}
      by={sheet}
      head={memo && <Facts memo={memo} data={data!} />}
      onPrinted={() => {}}
      onClose={onClose}
    >
      {memo && <MemoActions memo={memo} data={data!} onClose={onClose} />}
    </SheetDialog>
  );
}

/**
 * Lists the patient, the state, the payment, the lines that the CNS contested and what stands in
 * the way of the memo. Each part shows on its own condition.
 */
function Facts({ memo, data }: { memo: HealthNetMemo; data: HealthNetPatientData }) {
  const { t } = useTranslation();
  const today = useToday();
  const config = useAnswer('get-healthnet-config', {}).data?.config;
  // Undefined until answered. The warning about the bank account waits for it, or it would flash
  // up while the doctor is still loading. It concerns memos in mode "PD" only.
  const doctor = useAnswer('get-doctor', {}).data;
  // Contested lines show paid against net. Both go through `cents` first, since `shownAmount` is
  // given cents elsewhere too.
  const { state, contested } = memoState(
    memo,
    data.files.find(({ id }) => id === memo.fileId),
  );
  // Stays undefined until the config is there, so no problem is reported on half the data. All
  // courses of the patient are handed over, not just the memo's own.
  const problem = config && memoProblem(memo, data.ordonnances, today, config);
  return (
    <Stack gap="sm" mb="lg" align="start">
      {data.patient && <Text fw={600}>{fullName(data.patient)}</Text>}
      <MemoBadge state={state} />
      {memo.paidAt && (
        <Text size="sm">
          {t('healthNet.invoices.paid', 'Payé le {{date}}', { date: printedDay(memo.paidAt) })}
          {memo.paymentMethod && ` · ${memo.paymentMethod}`}
        </Text>
      )}
      {contested.map((line) => (
        <div key={line.id}>
          <Text size="sm">
            <strong>{line.code}</strong> {printedDay(line.date)} ·{' '}
            {t('healthNet.files.netPaid', 'Payé par la CNS')} {shownAmount(cents(line.paid))} /{' '}
            {shownAmount(cents(line.net))} €
          </Text>
          <AnomalyList anomalies={line.anomalies} />
        </div>
      ))}
      {memo.mode === 'PD' && doctor && !patientAccount(doctor) && (
        <Text size="sm" c="var(--mantine-color-error)">
          {t('healthNet.memo.problemBank', 'Aucun compte bancaire n’est enregistré pour le virement.')}
        </Text>
      )}
      {problem && (
        <Text size="sm" c="var(--mantine-color-error)">
          {sessionProblemText(problem)}
        </Text>
      )}
    </Stack>
  );
}
