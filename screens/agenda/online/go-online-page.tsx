/*
 * Takes a practice from its own agenda to the online one on a single settings page. Two answers
 * feed it: the list of doctors, where each one's `step` decides what his card asks for, and the
 * practice's status, which tells how far the transfer is. A card first asks for the access, then
 * for the signatures, and finally shows that the doctor is ready. Once every doctor still ticked
 * is ready, one button starts the transfer for all of them. The page keeps only the exclusions and
 * the inputs as local state; progress is read from the answers.
 */
import { Alert, Badge, Button, Card, Checkbox, Group, Progress, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { agendaAgreementTypes } from '#shared/agreements/agreements.ts';
import { useActivationFailure } from '../../agreements/activation-failures.ts';
import { AgendaAgreementDialog } from '../../agreements/agenda-agreements.tsx';
import type { Agreement } from '../../agreements/use-signing.ts';
import { notifyError } from '../../data/notifications.ts';
import { formatNumber } from '../../data/numbers.ts';
import { type AnswerOf, makeRequest, useAction, useAnswer } from '../../data/operations.ts';
import { ExplainedError } from '../../data/refusals.ts';
import { Form } from '../../ui/forms/form.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { MainAction } from '../../ui/pages/main-action.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { type Access, AccessFields } from './access-fields.tsx';
import { useActivation } from './activate.ts';

/**
 * One entry of the list; its `code` identifies the doctor in the exclusions, the cards and the
 * requests.
 */
type Doctor = AnswerOf<'list-transfer-doctors'>[number];
type Status = AnswerOf<'agenda-practice-status'>;

/** Moves the practice's offline agenda online: each doctor activates the online agenda, then everything is transferred. */
export function CalendarGoOnlinePage() {
  const { t } = useTranslation();
  const doctors = useAnswer('list-transfer-doctors', {});
  const status = useAnswer('agenda-practice-status', {});
  // Passed for the case where the list has no doctors, so that the page explains itself and offers
  // a way out instead of a transfer button.
  const empty = (
    <Empty action={<OpenAgenda />}>
      {t(
        'calendarGoOnline.nothing',
        'Le cabinet ne tient pas d’agenda sur son serveur : il n’y a rien à transférer.',
      )}
    </Empty>
  );
  // The answers are nested so that `Transfer` gets both as plain values and needs no loading case
  // of its own.
  return (
    <SettingsPage>
      <Answered by={doctors} empty={empty}>
        {(listed) => (
          <Answered by={status}>{(known) => <Transfer doctors={listed} status={known} />}</Answered>
        )}
      </Answered>
    </SettingsPage>
  );
}

function OpenAgenda() {
  const { t } = useTranslation();
  return (
    <Button component={Link} to="/calendar">
      {t('calendarGoOnline.open', 'Ouvrir l’agenda')}
    </Button>
  );
}

function Transfer({ doctors, status: { mode, transfer } }: { doctors: readonly Doctor[]; status: Status }) {
  const { t } = useTranslation();
  // Holds the doctors left out rather than those taken along, so everyone starts included, as does
  // a doctor who appears in the list later. Nothing is sent until the transfer starts, and a
  // remount clears it.
  const [excluded, setExcluded] = useState<readonly string[]>([]);
  const start = useAction('start-calendar-transfer', {
    onSuccess({ ok }) {
      // A refusal arrives as a successful answer with `ok` false, so it has to be reported from
      // here.
      if (ok) return;
      const message = t(
        'calendarGoOnline.transferRefused',
        'Le transfert n’a pas pu commencer. Vérifiez que chaque médecin est prêt.',
      );
      notifyError(new ExplainedError(message));
    },
  });
  const included = doctors.filter(({ code }) => !excluded.includes(code));
  // Counts the included doctors only: with 120 and 30 appointments the total is 150, and it falls
  // to 120 when the second is unticked.
  const total = included.reduce((sum, { appointmentCount }) => sum + appointmentCount, 0);
  const isRunning = transfer.state === 'running';
  // Either sign is enough: a practice already in mode 'transferred' counts as finished whatever
  // the state of the transfer says.
  const isFinished = transfer.state === 'done' || mode === 'transferred';
  // `every` is true for an empty list, so the length test is what keeps the button disabled when
  // all doctors are left out.
  const canTransfer = included.length > 0 && included.every(({ step }) => step === 'ready');
  const toggle = (code: string) =>
    setExcluded(excluded.includes(code) ? excluded.filter((each) => each !== code) : [...excluded, code]);

  // Picks the one status shown under the cards. The order matters: finished comes before running,
  // and the plain count of appointments is what remains when no transfer has run or stopped.
  function outcome() {
    if (isFinished)
      return (
        <Badge color="green" variant="light" size="lg">
          {t('calendarGoOnline.done', 'L’agenda est en ligne')}
        </Badge>
      );
    if (isRunning) {
      const { done } = transfer;
      // This total comes from the transfer itself, not from the ticked boxes. With 50 of 200 done
      // the bar stands at 25; a total of 0 gives 0 instead of a division by zero.
      const label = `${formatNumber(done)} / ${formatNumber(transfer.total)}`;
      return (
        <Stack gap="xs" role="status">
          <Progress
            value={transfer.total ? (done / transfer.total) * 100 : 0}
            aria-label={t('ui.progress', 'Avancement')}
          />
          <Group justify="space-between" c="dimmed">
            <span>
              {t(
                'calendarGoOnline.running',
                'Transfert en cours. L’agenda reste lisible, sans modification possible.',
              )}
            </span>
            <span>{label}</span>
          </Group>
        </Stack>
      );
    }
    // Here the total is that of the doctors ticked now, which can be lower than what was already
    // done. `Math.min` keeps the sentence sensible: 120 done with a total of 100 reads as 100 of
    // 100. The transfer button stays available for the restart.
    if (transfer.state === 'interrupted')
      return (
        <Alert color="orange">
          {t(
            'calendarGoOnline.interrupted',
            'Transfert interrompu à {{done}} sur {{total}}. Relancez-le pour continuer.',
            {
              done: formatNumber(Math.min(transfer.done, total)),
              total: formatNumber(total),
            },
          )}
        </Alert>
      );
    return (
      <Text c="dimmed">
        {t('calendarGoOnline.appointments', {
          count: total,
          formatted: formatNumber(total),
          defaultValue_one: '{{formatted}} rendez-vous à transférer',
          defaultValue_other: '{{formatted}} rendez-vous à transférer',
        })}
      </Text>
    );
  }

  // The box of a doctor with future appointments is locked, as are all boxes while the transfer
  // runs and after it. `isNext` compares by reference, which works because `included` holds the
  // same objects as `doctors`; once all are ready, `find` gives undefined and no card matches.
  return (
    <Stack gap="md">
      <Text hidden={isFinished}>
        {t(
          'calendarGoOnline.about',
          'Chaque médecin active l’agenda en ligne avec l’ID et le code reçus de l’éditeur, puis signe ses documents. Ensuite, les rendez-vous de tout le cabinet sont transférés d’un coup.',
        )}
      </Text>
      {doctors.map((doctor) => (
        <DoctorCard
          key={doctor.code}
          doctor={doctor}
          isIncluded={!excluded.includes(doctor.code)}
          onToggle={
            isRunning || isFinished || doctor.hasFutureAppointments ? undefined : () => toggle(doctor.code)
          }
          isFinished={isFinished}
          isNext={doctor === included.find(({ step }) => step !== 'ready')}
        />
      ))}
      {outcome()}
      <MainAction>
        {isFinished ? (
          <OpenAgenda />
        ) : (
          <Button
            disabled={!canTransfer || isRunning}
            loading={start.isPending}
            onClick={() => start.mutate({ excludedCodes: [...excluded] })}
          >
            {t('calendarGoOnline.transfer', 'Transférer en ligne')}
          </Button>
        )}
      </MainAction>
    </Stack>
  );
}

/**
 * The forms at the bottom follow `step`: 'id' asks for the access, 'sign' for the signatures, and
 * 'ready' needs neither. An unticked doctor gets no form, but a warning if he has appointments to
 * lose.
 */
function DoctorCard({
  doctor,
  isIncluded,
  isFinished,
  isNext,
  onToggle,
}: {
  doctor: Doctor;
  isIncluded: boolean;
  isFinished: boolean;
  /** The first doctor who isn't ready: the focus lands here. */
  isNext: boolean;
  /** Without it the doctor can't be left out. */
  onToggle?(): void;
}) {
  const { t } = useTranslation();
  const { code, name, step, appointmentCount, hasFutureAppointments } = doctor;
  return (
    <Card withBorder data-doctor={code}>
      <Stack gap="sm">
        <Group justify="space-between" wrap="nowrap" opacity={isIncluded ? 1 : 0.6}>
          <Checkbox
            checked={isIncluded}
            disabled={!onToggle}
            styles={{ label: { color: 'var(--mantine-color-text)' } }}
            onChange={onToggle}
            label={name}
            description={
              <>
                <Text span ff="monospace" fz="inherit">
                  {code}
                </Text>
                {hasFutureAppointments && !isFinished && (
                  <> · {t('calendarGoOnline.hasFuture', 'a des rendez-vous à venir')}</>
                )}
              </>
            }
          />
          {isIncluded && step === 'ready' && (
            <Badge color="green" variant="light" flex="none">
              {t('calendarGoOnline.ready', 'Prêt')}
            </Badge>
          )}
        </Group>
        {!isIncluded && !isFinished && appointmentCount > 0 && (
          <Text c="var(--mantine-color-orange-text)">
            {t(
              'calendarGoOnline.leftOut',
              'Après le transfert, ses rendez-vous passés ne seront plus visibles, même si son agenda en ligne est activé plus tard. Pour les garder, cochez à nouveau la case et activez-le avant le transfert.',
            )}
          </Text>
        )}
        {isIncluded && !isFinished && step === 'id' && <Identification doctor={code} autoFocus={isNext} />}
        {isIncluded && !isFinished && step === 'sign' && <Signatures doctor={code} autoFocus={isNext} />}
      </Stack>
    </Card>
  );
}

/**
 * Each card has its own instance, so what is typed for one doctor never reaches another.
 */
function Identification({ doctor, autoFocus }: { doctor: string; autoFocus: boolean }) {
  const { t } = useTranslation();
  const [access, setAccess] = useState<Access>({ doctorId: '', code: '' });
  // `goOnline` marks a doctor coming from the offline agenda. A success or failure isn't shown
  // here: `useActivation` reports the refusals, except 'agreements_required'.
  const { activate } = useActivation({ doctor, goOnline: true });
  return (
    <Form
      submit={t('calendarGoOnline.validate', 'Valider')}
      isComplete={Boolean(access.doctorId.trim() && access.code.trim())}
      onSubmit={() => activate(access)}
    >
      <AccessFields doctor={doctor} access={access} onChange={setAccess} autoFocus={autoFocus} />
    </Form>
  );
}

function Signatures({ doctor, autoFocus }: { doctor: string; autoFocus: boolean }) {
  const { t } = useTranslation();
  const explain = useActivationFailure();
  // Null keeps the dialog closed; a list opens it with just the agreements still to sign.
  const [pending, setPending] = useState<readonly Agreement[] | null>(null);
  const [isReading, setIsReading] = useState(false);
  // Runs after the signatures, or directly when none are left to give.
  const complete = useAction('complete-agenda-activation', {
    doctor,
    onSuccess(answer) {
      // 'no_pending_activation' passes without a message; the other refusals are explained to the
      // user.
      if (answer.success || answer.reason === 'no_pending_activation') return;
      notifyError(new ExplainedError(explain(answer.reason)));
    },
  });
  async function sign() {
    setIsReading(true);
    try {
      // The requests start together, one for each type of agreement, in the name of this card's
      // doctor.
      const read = agendaAgreementTypes.map((type) =>
        makeRequest('get-pending-agenda-agreement', { type }, doctor),
      );
      // An empty answer means nothing to sign for that type, and `flatMap` drops it. One failed
      // request rejects the whole, so the dialog never opens with an incomplete list.
      const found = (await Promise.all(read)).flatMap((agreement) => agreement ?? []);
      // With nothing left to sign, the dialog would have no purpose, and the activation is
      // completed at once. This lets a click finish one whose documents were signed earlier but
      // whose completion failed.
      if (found.length) setPending(found);
      else complete.mutate({});
    } catch (error) {
      notifyError(error);
    }
    // Reached after a failure too, because the `catch` swallows the error; otherwise the button
    // would go on loading.
    setIsReading(false);
  }
  return (
    <Group justify="space-between">
      <Text c="dimmed">
        {t('calendarGoOnline.documents', 'Il reste à signer les documents de l’agenda en ligne.')}
      </Text>
      <Button
        variant="default"
        autoFocus={autoFocus}
        loading={isReading || complete.isPending}
        onClick={sign}
      >
        {t('calendarGoOnline.sign', 'Lire et signer')}
      </Button>
      {pending && (
        <AgendaAgreementDialog
          pending={pending}
          doctor={doctor}
          onLater={() => setPending(null)}
          onSigned={() => {
            // The dialog closes before the completion is known. If that is refused, the button is
            // still there, and another click reads the agreements afresh. `onLater` closes without
            // completing anything.
            setPending(null);
            complete.mutate({});
          }}
        />
      )}
    </Group>
  );
}
