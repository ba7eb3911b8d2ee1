import { printedDay } from '#shared/dates.ts';
import { patientDue } from '#shared/healthnet/memo-state.ts';
import type { HealthNetMemo } from '#shared/healthnet/records.ts';
import { EmailButton } from '../email-button.tsx';

interface Props {
  memo: HealthNetMemo;
  /** The letter around the fee note. */
  letter: 'invoice' | 'rappel1' | 'rappel2';
  onSent?(): unknown;
}

/** Mails a fee note to the patient, also as a reminder. */
export const MemoEmailButton = ({ memo, letter, onSent }: Props) => (
  <EmailButton
    patientId={memo.patientId}
    document={{ kind: 'cnsMemo', id: memo.id }}
    letter={letter}
    number={String(memo.number)}
    date={printedDay(memo.date)}
    amount={patientDue(memo)}
    onSent={onSent}
  />
);
