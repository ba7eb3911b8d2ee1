/*
 * Lists the sessions of a course in a table, with a summary of what can be billed and the controls
 * to add a session or an indemnity. One course state, computed for today, feeds the summary, the
 * buttons and the rows, so they agree with each other. The grid keeps only the id of the row being
 * edited; changes to sessions go through actions, and the table follows the course it is given.
 * Sessions that the patient must pay are turned into invoice lines and passed to the invoice
 * dialog.
 */
import { Button, Group, Stack, Table, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { courseState, isRefusedCourse, lastSessionDay, rateOf } from '#shared/healthnet/course-state.ts';
import { lineOfSession } from '#shared/healthnet/invoice-lines.ts';
import type { HealthNetPatient, HealthNetSession, OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { sessionFlags } from '#shared/healthnet/sessions.ts';
import { shownAmount } from '../../billing/history/amounts.ts';
import { useAction } from '../../data/operations.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { useDialogClose } from '../../ui/pages/dialog.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { patientPart, useActPrices } from '../act-prices.ts';
import { openHealthNetModal } from '../modals.ts';
import { SessionRow } from './session-row.tsx';

interface Props {
  course: OrdonnanceRecord;
  /**
   * Used for the flags of a session, which are worked out with the patient's other courses at
   * hand.
   */
  coursesOfPatient: readonly OrdonnanceRecord[];
  /**
   * Without a patient the rate is worked out with an empty matricule.
   */
  patient: HealthNetPatient | null;
  config: HealthNetConfig;
}

/** The sessions of a course, the newest first. */
export function SessionsGrid({ course, coursesOfPatient, patient, config }: Props) {
  const { t } = useTranslation();
  const today = useToday();
  const prices = useActPrices();
  // A single id, so opening one row for editing closes the one that was open before.
  const [edited, setEdited] = useState<number | null>(null);
  const state = courseState(course, today, config);
  const isRefused = isRefusedCourse(course);
  // What the CNS refuses is the patient's whole.
  const rate = isRefused ? 0 : rateOf(course, patient?.matricule ?? '', config);
  // Gives no number until the prices are there. The rows then show a dash and the total counts the
  // part as 0.
  const partOf = (session: HealthNetSession) => prices && patientPart(session, rate, prices);
  // An indemnity is enough to bring up the column, even before the title is there, because its
  // amount is shown and edited in it.
  const hasParts = state.isAuthorised || isRefused || course.sessions.some(({ isIndemnity }) => isIndemnity);
  // The column stays away while the acts have no place or the default one. It also appears as soon
  // as any row is edited, since the place could not be changed otherwise.
  const hasPlaces =
    edited !== null || state.actSessions.some(({ lieu }) => lieu && lieu !== config.defaultPlace);
  // Indemnities are left out of the number but not out of the total: with two acts and one
  // indemnity to bill, the text says 2 while the amount adds up all three.
  const count = state.billable.filter(({ isIndemnity }) => !isIndemnity).length;
  const closePrescription = useDialogClose();
  // Prices are certain here because the button stays disabled without them. The lines are made
  // first, and the prescription is closed before the invoice opens.
  const billToPatient = () => {
    const lines = state.toPatient.map((session) => lineOfSession(session, config, prices!));
    // As by Escape: it first saves what was typed.
    closePrescription();
    openHealthNetModal('invoice', { patientId: course.patientId, lines });
  };
  const total = state.billable.reduce((sum, session) => sum + (partOf(session) ?? 0), 0);
  return (
    <Stack gap="lg">
      <Group justify="space-between">
        <Text>
          {state.billable.length > 0 &&
            `${t('healthNet.sessions.toBill', 'À facturer : {{count}}', { count })} · ${t('healthNet.memo.part', 'Part du patient')} ${shownAmount(total)} €`}
        </Text>
        {state.toPatient.length > 0 && (
          <Button variant="default" disabled={!prices} onClick={billToPatient}>
            {t('healthNet.sessions.privateInvoice', 'Facturer au patient')}
          </Button>
        )}
        {state.isOpen && (
          <NewSession {...{ course, config }} canAdd={state.nextAct !== null} isNext={!state.nextStep} />
        )}
      </Group>
      {course.sessions.length === 0 ? (
        <Empty>{t('healthNet.sessions.none', 'Aucune séance n’est encore notée.')}</Empty>
      ) : (
        <Table withTableBorder aria-label={t('healthNet.sessions.title', 'Séances')}>
          <Table.Thead>
            <Table.Tr>
              <Table.Th>{t('healthNet.sessions.date', 'Date')}</Table.Th>
              <Table.Th>{t('healthNet.reply.acte', 'Acte')}</Table.Th>
              {hasPlaces && <Table.Th>{t('healthNet.sessions.place', 'Lieu')}</Table.Th>}
              {hasParts && <Table.Th ta="end">{t('healthNet.memo.part', 'Part du patient')}</Table.Th>}
              <Table.Th>{t('healthNet.memo.title', 'Mémoire')}</Table.Th>
              <Table.Th w="6rem" />
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {course.sessions.toReversed().map((session) => (
              <SessionRow
                key={session.id}
                {...{ course, session, config, hasPlaces, hasParts }}
                state={state}
                part={partOf(session)}
                flags={sessionFlags(course, session, coursesOfPatient, today, config)}
                isEdited={edited === session.id}
                onEdit={(isEdited) => setEdited(isEdited ? session.id : null)}
              />
            ))}
          </Table.Tbody>
        </Table>
      )}
    </Stack>
  );
}

/** Records what was held, or an indemnity of today. */
function NewSession({
  course,
  canAdd,
  isNext,
  config,
}: {
  course: OrdonnanceRecord;
  /**
   * When false, the date and its button are hidden, but the indemnities can still be added.
   */
  canAdd: boolean;
  /** Nothing else is to be done before it. */
  isNext: boolean;
  config: HealthNetConfig;
}) {
  const { t } = useTranslation();
  const today = useToday();
  // Null means that no date was chosen, so the field shows the proposed day. A chosen date takes
  // precedence until the session has been added; then the proposal is worked out again from the
  // updated course.
  const [typed, setTyped] = useState<string | null>(null);
  const add = useAction('add-healthnet-session', { onSuccess: () => setTyped(null) });
  const addIndemnity = useAction('add-healthnet-indemnity');
  const date = typed ?? lastSessionDay(course, today);
  // Compared with today and not with the date in the field, because an indemnity is always
  // recorded for today.
  const ofToday = course.sessions.filter((session) => session.date === today);
  // Each code is offered once a day. With nothing recorded today, DCP2 is missing and the other
  // codes are offered; after a session today DCP2 appears too, and once it has been added it goes
  // again.
  const indemnities = config.indemnities.filter(
    (code) =>
      !ofToday.some(({ isIndemnity, acte }) => isIndemnity && acte === code) &&
      // This one is asked for beside a session.
      (code !== 'DCP2' || ofToday.some(({ isIndemnity }) => !isIndemnity)),
  );
  return (
    <Group gap="sm" align="end">
      {indemnities.map((code) => (
        <Button
          key={code}
          variant="subtle"
          title={config.labels.indemnities[code]}
          loading={addIndemnity.isPending}
          onClick={() => addIndemnity.mutate({ ordonnanceId: course.id, code, date: today })}
        >
          + {code}
        </Button>
      ))}
      {canAdd && (
        <>
          <DateField
            aria-label={t('healthNet.sessions.consultationOn', 'Date de la séance')}
            w="9rem"
            means="last"
            value={date}
            onChange={setTyped}
          />
          <Button
            id="healthnet-session-add"
            variant={isNext ? 'filled' : 'default'}
            loading={add.isPending}
            onClick={() => add.mutate({ ordonnanceId: course.id, date })}
          >
            {t('healthNet.sessions.consultation', 'Noter la séance')}
          </Button>
        </>
      )}
    </Group>
  );
}
