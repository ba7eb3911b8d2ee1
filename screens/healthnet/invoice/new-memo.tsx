/*
 * Lets the user pick a course's billable sessions and who pays, and creates a fee note from them.
 * The picked sessions and the mode give the amount due per session, their sum, and whether the
 * sessions may be billed together. The sum decides how the note is created: with payment buttons
 * if the patient owes something, with a plain button if not. After success the form closes and the
 * new note opens.
 */
import { Alert, Button, Checkbox, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PaymentChoice } from '#shared/billing/payments.ts';
import { printedDay } from '#shared/dates.ts';
import { actAmountAtDate } from '#shared/healthnet/amounts.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { courseState, rateOf } from '#shared/healthnet/course-state.ts';
import type { HealthNetPatientData, HealthNetSession, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { firstSessionProblem } from '#shared/healthnet/sessions.ts';
import { type Cents, cents } from '#shared/money.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useAction } from '../../data/operations.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { patientPart, useActPrices } from '../act-prices.ts';
import { PayButtons } from '../memo/pay-buttons.tsx';
import { sessionProblemText } from '../memo/session-problem.ts';
import { openHealthNetModal } from '../modals.ts';

interface Props {
  data: HealthNetPatientData;
  course: OrdonnanceRecord;
  config: HealthNetConfig;
  onCreated?(): void;
  onClose(): void;
}

/** Makes a fee note of a course's sessions. */
export function NewMemo({ data, course, config, onCreated, onClose }: Props) {
  const { t } = useTranslation();
  const today = useToday();
  const prices = useActPrices();
  const { billable } = courseState(course, today, config);
  // Holds the ids the user has unticked, not the ticked ones, so sessions start ticked, also those
  // that become billable later. With sessions 1, 2 and 3 and `left` at [2], 1 and 3 are billed.
  const [left, setLeft] = useState<readonly number[]>([]);
  const [mode, setMode] = useState<'TP' | 'PD'>('TP');
  const create = useAction('create-healthnet-memo', {
    // Uses the patient and note ids from the server's answer, as the note has no id before that.
    onSuccess(memo) {
      onCreated?.();
      onClose();
      openHealthNetModal('memo', { patientId: memo.patientId, memoId: memo.id });
    },
  });
  const chosen = billable.filter(({ id }) => !left.includes(id));
  // Checked on the ticked sessions alone, against all of the patient's prescriptions. Unticking
  // the offending session can therefore clear the problem.
  const problem = firstSessionProblem(course, chosen, data.ordonnances, today, config);
  // Without a patient record the rate is worked out from an empty matricule.
  const rate = rateOf(course, data.patient?.matricule ?? '', config);
  // What the patient pays for one session. An indemnity counts with its own amount in both modes.
  // For an act, 'PD' takes the full price on the session's date and 'TP' just the patient's part
  // at the course's rate, so switching the mode changes the labels and the total at once.
  const dueOf = (session: HealthNetSession): Cents => {
    if (session.isIndemnity) return cents(session.amount);
    if (!prices) return 0;
    const amount =
      mode === 'PD'
        ? actAmountAtDate(session.acte, session.date, prices)
        : patientPart(session, rate, prices);
    return amount ?? 0;
  };
  // Adds whole cents, which avoids rounding drift: 1250 and 830 give 2080, shown in euros.
  const total = chosen.reduce((sum, session) => sum + dueOf(session), 0);
  // Blocks both ways of creating the note: during a request, which prevents a second note from a
  // double click, on a session problem, and with nothing ticked.
  const isHeld = create.isPending || !!problem || !chosen.length;
  // `null` stands for a note without payment. The spread then adds nothing, so neither a method
  // nor a payment day is sent; otherwise the payment is dated today.
  const pay = (payment: { label: string; choice: PaymentChoice } | null) =>
    create.mutate({
      ordonnanceId: course.id,
      sessionIds: chosen.map(({ id }) => id),
      mode,
      ...(payment && { paymentMethod: payment.label, paidAt: today }),
    });
  // Must stay below the hooks above, since React needs them called in the same order at each
  // render.
  if (!billable.length)
    return <Empty>{t('healthNet.memo.nothing', 'Toutes les séances sont déjà facturées.')}</Empty>;
  return (
    <Stack gap="lg">
      <Stack gap="sm">
        {billable.map((session) => (
          <Checkbox
            key={session.id}
            label={`${printedDay(session.date)} · ${session.acte} ${config.labels[session.isIndemnity ? 'indemnities' : 'acts'][session.acte] ?? ''} · ${shownAmount(dueOf(session))} €`}
            checked={!left.includes(session.id)}
            onChange={({ currentTarget }) =>
              setLeft(currentTarget.checked ? left.filter((id) => id !== session.id) : [...left, session.id])
            }
          />
        ))}
      </Stack>
      <SegmentedControl
        aria-label={t('healthNet.memo.mode', 'Qui paie')}
        data={[
          { value: 'TP', label: t('healthNet.memo.modeTP', 'La CNS paie sa part') },
          { value: 'PD', label: t('healthNet.memo.modePD', 'Le patient avance tout') },
        ]}
        value={mode}
        onChange={(chosenMode) => setMode(chosenMode as typeof mode)}
      />
      {problem && <Alert color="red">{sessionProblemText(problem)}</Alert>}
      <Text ta="center" fz="lg" fw={600}>
        {t('healthNet.memo.patientPays', 'Le patient paie {{amount}} €', { amount: shownAmount(total) })}
      </Text>
      {total > 0 ? (
        <PayButtons withUnpaid isBusy={isHeld} onPay={pay} />
      ) : (
        <Button data-autofocus disabled={isHeld} onClick={() => pay(null)}>
          {t('healthNet.memo.create', 'Créer le mémoire')}
        </Button>
      )}
    </Stack>
  );
}
