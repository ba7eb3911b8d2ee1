/*
 * Draws one visit of the day's queue with its patient, its linked appointments and the actions
 * that its status allows. The status itself comes from `entry`: `setStatus` sends a change through
 * `changeAppointment` and keeps no copy of the new value. The local state covers the running save,
 * the billing block opened by hand and the dialog chosen from the menu. `host` and `billing` are
 * passed in from outside and reach `PayingActions` as they are. In a read-only queue the status
 * actions disappear, and a button that unfolds the billing takes their place.
 */
import { ActionIcon, Badge, Button, Group, Menu, Stack, Text } from '@mantine/core';
import { IconDots, IconVideo } from '@tabler/icons-react';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment, AppointmentStatus, LinkedAppointmentSummary } from '#shared/agenda/appointment.ts';
import { dayOf, timeOf, timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { nextStatus } from '#shared/agenda/queue.ts';
import { reasonDisplayText } from '#shared/agenda/reasons.ts';
import { joined } from '#shared/documents/people.ts';
import { notifyError } from '../../data/notifications.ts';
import type { AnswerOf } from '../../data/operations.ts';
import { text } from '../../data/text.ts';
import { RECORD_PATH } from '../../patients/open/open-patients.ts';
import { numberOf } from '../../patients/search/patient-line.tsx';
import { usePermission } from '../../shell/context.ts';
import { SlotContent, Slots, useExtensions } from '../../shell/extensions.tsx';
import { NamedEntry } from '../../ui/lists/named-entry.tsx';
import { RowMenu } from '../../ui/lists/row-menu.tsx';
import { appointmentFacts, statusLooks } from '../appointment-facts.ts';
import type { MarkedAppointment } from '../appointments.ts';
import { changeAppointment } from '../change-appointment.ts';
import { rangeText } from '../day-texts.ts';
import { type QueueMenuEntry, queueMenuEntries, queueVisits } from '../visit-points.ts';
import { AppData, updateOf } from './app-data.tsx';
import { AccountLink, CardLink, type CardMatches } from './card-link.tsx';
import type { FamilyMember } from './family-import.tsx';
import { FamilySection } from './family-section.tsx';
import { PayingActions } from './paying-actions.tsx';
import classes from './queue.module.css';
import type { QueueBilling } from './queue-billing.ts';

/** What the queue's entries need of the page around them. */
export interface QueueHost {
  person: CalendarPerson;
  /** The window shows the whole practice, not one doctor's account. */
  isPractice: boolean;
  /** The agenda can't be changed now. */
  isReadOnly: boolean;
  edit(appointment: Appointment): void;
  /** Opens a page in the account of the person's doctor. */
  openPage(path: string, state: object): Promise<void>;
}

interface Props {
  /**
   * Passed on unchanged to the extensions that are drawn in the visit.
   */
  entry: MarkedAppointment;
  /** The cards of all who come that day. */
  patientIds: readonly number[];
  /**
   * Both this and `isMatching` go to `CardLink`, which is shown while the visit has no card yet.
   */
  matches: CardMatches | undefined;
  isMatching: boolean;
  /** Of the patient in the patient app, and the family that he keeps there. */
  account: number | null;
  /**
   * `undefined` is treated as an empty family, which shows no family section and adds no updates.
   */
  family: readonly FamilyMember[] | undefined;
  /**
   * `changedFields` feeds the updates of the patient's own card, and `lacksAccount` brings up the
   * link to the account. Without a value, neither appears for the patient.
   */
  inApp: AnswerOf<'agenda-app-differences'>[number] | undefined;
  host: QueueHost;
  billing: QueueBilling;
  /** Opens the form for a new card of the visit's patient. */
  createCard(entry: Appointment): void;
}

/**
 * The step button looks up its label by the status that `nextStatus` returns, so each status it
 * can return needs an entry here.
 */
const stepLabels = {
  in_progress: text('calendar.queue.actionStart', 'Commencer'),
  paying: text('calendar.queue.actionPayment', 'Passer au paiement'),
  finished: text('calendar.queue.actionFinish', 'Terminer'),
};

/** One visit, with the action that moves it on. */
export function QueueEntry(props: Props) {
  const { entry, patientIds, matches, isMatching, account, family = [], inApp, host, billing } = props;
  const { t } = useTranslation();
  // Needed to find the neighbouring visits after a change of status. Each entry has a `tabIndex`
  // of -1, so code can focus it although the Tab key passes it by.
  const row = useRef<HTMLLIElement>(null);
  const [isSaving, setSaving] = useState(false);
  const facts = appointmentFacts(entry);
  const { isReadOnly } = host;
  const readsRecords = usePermission('patients.profile');
  // `null` hides the step button, both in a read-only queue and when `nextStatus` has no further
  // step.
  const next = isReadOnly ? null : nextStatus(entry);
  // Counts only in a read-only queue. Otherwise the billing block appears by itself while the
  // status is 'paying'.
  const [isBilling, setBilling] = useState(false);
  // The chosen menu entry is itself the content of the dialog, and `null` means that none is open.
  const [dialog, setDialog] = useState<QueueMenuEntry | null>(null);
  // Extensions add these entries, and each decides through `isOffered` whether it suits this
  // visit, this person and this kind of window.
  const menuEntries = useExtensions(queueMenuEntries).filter(({ isOffered }) =>
    isOffered({ appointment: entry, person: host.person, isPractice: host.isPractice }),
  );
  // From here on `patientId` is the visit's `externalPatientId`, the number of the card.
  // `entry.patientId` is a different field, read below only to decide whether a link to a card can
  // be offered. Mixing them up would open or bill the wrong card.
  const { externalPatientId: patientId, patientMatricule, patientBirthDate } = entry;
  // A missing parent becomes an empty array, which `flat` removes. With no parent and two
  // children, one of them rejected, the list goes from `[[], [a, b]]` to `[a, b]` and then to
  // `[a]`. With a parent, the parent comes first.
  const linked = [entry.parentAppointment ?? [], entry.childAppointments]
    .flat()
    .filter(({ status }) => status !== 'rejected');
  const identity = numberOf({
    matricule: patientMatricule ?? '',
    no_matricule: 0,
    birth_date: patientBirthDate,
  });

  // The patient's own changes come first, then those of the family, in one list. An empty list
  // hides the whole block.
  const updates = [
    ...updateOf(patientId, [entry.patientSurname, entry.patientFirstName], inApp?.changedFields),
    ...family.flatMap((member) =>
      updateOf(member.localPatientId, [member.lastName, member.firstName], member.changedFields),
    ),
  ];

  // A failure ends in a notification here, so `setStatus` can start this without waiting for it.
  const openRecord = () => host.openPage(RECORD_PATH, { patientId }).catch(notifyError);

  // Serves the step button, both status entries of the menu and the end of a billing. The record
  // opens before the save starts and doesn't wait for its result.
  async function setStatus(appointmentStatus: AppointmentStatus) {
    // The step button stays enabled during a save, so this is what stops a second change from
    // being sent meanwhile.
    if (isSaving) return;
    // In a practice's window, the front desk sends the patient in, and stays where it is.
    if (appointmentStatus === 'in_progress' && patientId && readsRecords && !host.isPractice)
      void openRecord();
    // Looked up before the save, because a row that has been taken out of the list no longer has
    // siblings. The next visit is preferred, and the last one in the list falls back to the one
    // before it.
    const neighbour = row.current?.nextElementSibling ?? row.current?.previousElementSibling;
    // The failure of the change is caught and notified, so the flag is cleared in that case too
    // and the visit can be moved again.
    setSaving(true);
    await changeAppointment(host.person, entry, { appointmentStatus }).catch(notifyError);
    setSaving(false);
    // A visit that left the queue took the focus with it. A second Enter must not act on the next one.
    if (document.activeElement === document.body) (neighbour as HTMLElement | null | undefined)?.focus();
  }

  // `|| undefined` leaves the highlight attribute out, where React would write `false` as the text
  // "false" and a selector for the bare attribute would still match. `PayingActions` is handed to
  // the extension point as `children`, next to `onBilled`, which moves the visit to 'finished'.
  // `onBilled` exists only while the visit is being paid and the queue can be changed, so billing
  // in a read-only queue leaves the status as it was.
  return (
    <NamedEntry
      name={facts.title}
      ref={row}
      tabIndex={-1}
      className={classes.entry}
      data-queue-entry={entry.id}
      data-highlighted={facts.status === 'in_progress' || facts.status === 'paying' || undefined}
    >
      <div className={classes.when}>
        <Text fw={600}>{timeRangeOf(entry)}</Text>
        {entry.queueNumber > 0 && (
          <Text c="dimmed">{t('calendar.queue.number', 'N° {{number}}', { number: entry.queueNumber })}</Text>
        )}
      </div>
      <div>
        <Group gap="xs">
          <Text fw={600}>{facts.title}</Text>
          {facts.status !== 'approved' && <StatusBadge status={facts.status} />}
          {entry.videoSessionStatus === 'scheduled' && (
            <Badge variant="outline" leftSection={<IconVideo size={12} />}>
              {t('calendar.video.badge', 'Vidéo')}
            </Badge>
          )}
          {facts.firstVisit && (
            <Badge variant="dot" color={facts.firstVisit.colour}>
              {facts.firstVisit.label}
            </Badge>
          )}
        </Group>
        <Text c="dimmed">{joined(' · ', facts.reason, identity, facts.phone, entry.patientInsurance)}</Text>
        {(facts.doctorNote || facts.patientNote) && (
          <Text>{joined(' · ', facts.doctorNote, facts.patientNote)}</Text>
        )}
      </div>
      <Stack gap="xs" className={classes.details}>
        {linked.map((appointment) => (
          <LinkedAppointment key={`${appointment.id} ${appointment.personId}`} {...appointment} />
        ))}
        {!isReadOnly && !patientId && (entry.patientTempId || entry.patientId) && (
          <CardLink {...{ entry, matches, isMatching }} createCard={props.createCard} />
        )}
        {!isReadOnly && patientId && inApp?.lacksAccount && <AccountLink entry={entry} cardId={patientId} />}
        {updates.length > 0 && <AppData updates={updates} ownCard={patientId} />}
        {account && family.length > 0 && <FamilySection members={family} {...{ account, patientId, host }} />}
        {patientId && (
          <Slots
            point={queueVisits}
            props={{
              ...{ patientId, patientIds },
              day: dayOf(entry.startAt),
              time: timeOf(entry.startAt),
              isCancelled: facts.status === 'cancelled',
              isAbsent: facts.status === 'no_show',
              onBilled: facts.status === 'paying' && !isReadOnly ? () => setStatus('finished') : undefined,
              children: (facts.status === 'paying' || (isReadOnly && isBilling)) && (
                <PayingActions day={dayOf(entry.startAt)} {...{ patientId, host, billing }} />
              ),
            }}
          />
        )}
      </Stack>
      <Group gap="xs" wrap="nowrap">
        {patientId && (
          <Button variant="subtle" onClick={openRecord}>
            {t('patientsPage.openDossier', 'Ouvrir le dossier')}
          </Button>
        )}
        {isReadOnly && patientId && facts.status !== 'paying' && (
          // No status can change now, but a patient who leaves still pays.
          <Button variant="default" aria-expanded={isBilling} onClick={() => setBilling(!isBilling)}>
            {t('calendar.queue.bill', 'Facturer')}
          </Button>
        )}
        {next && (
          // It isn't disabled while saving, which would drop the focus. A double click is one step.
          <Button
            miw="10rem"
            variant={next === 'in_progress' ? 'default' : 'light'}
            color={next === 'paying' ? 'yellow' : undefined}
            aria-busy={isSaving}
            onClick={({ detail }) => detail < 2 && setStatus(next)}
          >
            {t(stepLabels[next].key, stepLabels[next].french)}
          </Button>
        )}
        {!isReadOnly && (
          <RowMenu
            button={
              <ActionIcon aria-label={t('calendar.queue.more', 'Autres actions')}>
                <IconDots size={18} />
              </ActionIcon>
            }
          >
            <Menu.Item onClick={() => host.edit(entry)}>
              {t('calendar.queue.actionEdit', 'Modifier')}
            </Menu.Item>
            {menuEntries.map((each) => (
              <Menu.Item key={each.label.key} onClick={() => setDialog(each)}>
                {t(each.label.key, each.label.french)}
              </Menu.Item>
            ))}
            {facts.status === 'approved' && (
              <Menu.Item onClick={() => setStatus('no_show')}>
                {t('calendar.queue.actionNoShow', 'Noter « Pas venu »')}
              </Menu.Item>
            )}
            {(facts.status === 'in_progress' || facts.status === 'paying') && (
              <Menu.Item onClick={() => setStatus('approved')}>
                {t('calendar.queue.actionRequeue', 'Remettre dans la file')}
              </Menu.Item>
            )}
          </RowMenu>
        )}
      </Group>
      {dialog && <SlotContent slot={dialog} props={{ appointment: entry, onClose: () => setDialog(null) }} />}
    </NamedEntry>
  );
}

/**
 * Shared by the entries of the queue, their linked appointments and the dialog of past visits, so
 * that a status looks the same in all three.
 */
export function StatusBadge({ status }: { status: AppointmentStatus }) {
  const { t } = useTranslation();
  // A status without a look of its own is shown as 'approved', so an unexpected value doesn't
  // break the row.
  const { label, colour } = statusLooks[status] ?? statusLooks.approved;
  return (
    <Badge variant="dot" color={colour}>
      {t(label.key, label.french)}
    </Badge>
  );
}

/**
 * Shows an appointment tied to the visit, for reading only. The fields not named here are gathered
 * in `times` and go to `rangeText`, which makes the text of the time from them. Rejected
 * appointments have already been left out by the caller.
 */
function LinkedAppointment({ personFullName, reasonName, status, ...times }: LinkedAppointmentSummary) {
  // The current language is needed because `reasonDisplayText` picks the wording of the reason by
  // it.
  const { i18n } = useTranslation();
  return (
    <Group gap="xs" className={classes.block}>
      <Text fw={600}>{personFullName}</Text>
      <Text>{joined(' • ', reasonDisplayText(reasonName, i18n.language), rangeText(times))}</Text>
      <StatusBadge status={status} />
    </Group>
  );
}
