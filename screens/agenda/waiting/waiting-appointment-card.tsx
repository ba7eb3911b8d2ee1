/*
 * Draws one booking request with its facts, the relatives and attachments of the patient, and the
 * buttons that decide it. Approving and rejecting are two separate actions sent to the request's
 * own doctor with its id. Their combined state locks both buttons, and a success moves the
 * keyboard focus to a neighbouring card. That move finds the cards through the data attribute that
 * each one puts on its element, so it works across all the lists on the page. The permission to
 * read patient profiles decides whether the record button and the attachment tiles appear.
 */
import { Badge, Button, Group, Text } from '@mantine/core';
import { IconFolderOpen } from '@tabler/icons-react';
import { useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { reasonDisplayText } from '#shared/agenda/reasons.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { notifyError, notifyFailure } from '../../data/notifications.ts';
import { useAction } from '../../data/operations.ts';
import { usePatientTabContextMenu } from '../../patients/open/tab-context-menu.tsx';
import { usePermission } from '../../shell/context.ts';
import { NamedEntry } from '../../ui/lists/named-entry.tsx';
import { firstVisitOf } from '../appointment-facts.ts';
import { timesText } from '../day-texts.ts';
import { useOpenDoctorDossier } from '../open-dossier.ts';
import type { FamilyMember } from '../queue/family-import.tsx';
import { MemberLine } from '../queue/family-section.tsx';
import { AttachmentTile } from './attachment-tile.tsx';
import classes from './waiting.module.css';
import type { WaitingRooms } from './waiting-room.ts';

/** A booking request, and the doctor to whom it was made. */
export type WaitingRequest = WaitingRooms['answers'][number]['answer'][number] & { doctor: string };

/**
 * The family list may be left out, or be undefined while it is still loading; the default empty
 * array then hides its section.
 */
export function WaitingAppointmentCard({
  request,
  family = [],
}: {
  request: WaitingRequest;
  /** The relatives whom the patient keeps in the app. */
  family?: readonly FamilyMember[];
}) {
  const { t, i18n } = useTranslation();
  const { id, doctor, localPatientId, attachments } = request;
  // Gives focusNext the element from which it looks for a neighbour, so the ref must sit on the
  // same element as data-waiting-request.
  const card = useRef<HTMLLIElement>(null);
  // Without this permission the number of attachments is still shown, but no tile is mounted and
  // so no file is requested.
  const mayRead = usePermission('patients.profile');
  const approve = useAction('approve-waiting-appointment', {
    doctor,
    done: t('calendar.waiting.approved', 'Rendez-vous approuvé'),
    // Runs while the decided card is still in the list, which lets focusNext find its place. Had
    // the card gone first, its position would be lost.
    onSuccess: () => focusNext(card.current),
    onError: (error) =>
      notifyFailure(t('calendar.waiting.approveFailed', 'Impossible d’approuver le rendez-vous'), error),
  });
  const reject = useAction('reject-waiting-appointment', {
    doctor,
    done: t('calendar.waiting.rejected', 'Rendez-vous refusé'),
    // As with an approval, the focus moves only on success. After a failure it stays where it is,
    // so that the user can try again.
    onSuccess: () => focusNext(card.current),
    onError: (error) =>
      notifyFailure(t('calendar.waiting.rejectFailed', 'Impossible de refuser le rendez-vous'), error),
  });
  // Once it is decided, the request stays until the list has been read again.
  const isDecided = [approve, reject].some(({ isPending, isSuccess }) => isPending || isSuccess);
  const reason = reasonDisplayText(request.reasonName, i18n.language);
  const firstVisit = firstVisitOf(request);
  // Pairs of label and value. The list below leaves out a pair whose value is null or empty, so a
  // patient who gave no phone number gets no bare label.
  const facts = [
    [t('calendar.waiting.matriculeLabel', 'Matricule'), shownMatricule(request.patientMatricule ?? '')],
    [t('calendar.waiting.phoneLabel', 'Téléphone'), request.patientPhone],
    [t('calendar.waiting.addressLabel', 'Adresse'), request.patientAddress],
  ];
  // The tabIndex of -1 keeps the card out of the tab order but lets focusNext focus it from code.
  // Without it the call to focus() would do nothing on a plain list element.
  return (
    <NamedEntry
      name={request.patientFullName ?? ''}
      ref={card}
      className={classes.card}
      tabIndex={-1}
      data-waiting-request={id}
    >
      <div className={classes.top}>
        <Group gap="xs" flex={1}>
          <Text fw={600} size="md">
            {request.patientFullName}
          </Text>
          {reason && (
            <Badge color="gray" variant="light">
              {reason}
            </Badge>
          )}
          {firstVisit && (
            <Badge color={firstVisit.colour} variant="light">
              {firstVisit.label}
            </Badge>
          )}
        </Group>
        <Group gap="xs" className={classes.actions}>
          {localPatientId !== null && mayRead && <OpenRecord doctor={doctor} patientId={localPatientId} />}
          <Button
            variant="light"
            color="red"
            disabled={isDecided}
            loading={reject.isPending}
            onClick={() => reject.mutate({ id })}
          >
            {t('calendar.waiting.reject', 'Refuser')}
          </Button>
          <Button
            variant="light"
            color="green"
            disabled={isDecided}
            loading={approve.isPending}
            onClick={() => approve.mutate({ id })}
          >
            {t('calendar.waiting.approve', 'Approuver')}
          </Button>
        </Group>
      </div>
      <Text>{timesText(request)}</Text>
      <Group gap="md" className={classes.facts}>
        {facts.map(
          ([label, value]) =>
            value && (
              <Text key={label} c="dimmed">
                {label} <span className={classes.value}>{value}</span>
              </Text>
            ),
        )}
      </Group>
      {request.patientNote && (
        <Text style={{ whiteSpace: 'pre-line' }}>
          <Text span c="dimmed">
            {t('calendar.tooltip.patientNote', 'Note du patient :')}
          </Text>{' '}
          {request.patientNote}
        </Text>
      )}
      {family.length > 0 && (
        <div>
          <Text c="dimmed">{t('calendar.family.sectionTitle', 'Famille dans l’application')}</Text>
          {family.map((member) => (
            <Group key={member.patientId} gap="xs" data-family-member={member.patientId}>
              <MemberLine
                member={member}
                note={member.localPatientId ? t('calendar.family.dossierExists', 'a une fiche') : null}
              />
            </Group>
          ))}
        </div>
      )}
      {attachments.length > 0 && (
        <div>
          <Text c="dimmed" mb={4}>
            {t('calendar.waiting.attachmentsLabel', 'Documents joints ({{count}})', {
              count: attachments.length,
            })}
          </Text>
          {mayRead && (
            <Group gap="xs">
              {attachments.map((attachment) => (
                <AttachmentTile key={attachment.id} attachment={attachment} doctor={doctor} />
              ))}
            </Group>
          )}
        </div>
      )}
    </NamedEntry>
  );
}

/**
 * Opens the patient's record with the doctor of the request, who needn't be the one whose window
 * this is. It is a component of its own so that its hooks run only for cards that offer the
 * button.
 */
function OpenRecord({ doctor, patientId }: { doctor: string; patientId: number }) {
  const { t } = useTranslation();
  const openDossier = useOpenDoctorDossier();
  const { contextMenuFor, menu } = usePatientTabContextMenu();
  // Both ways of opening share this function: a plain click passes false, the context menu true. A
  // failure ends in a notification rather than an unhandled rejection.
  const open = (inNewTab: boolean) => openDossier(doctor, patientId, { inNewTab }).catch(notifyError);
  return (
    <>
      <Button
        variant="subtle"
        leftSection={<IconFolderOpen size={16} />}
        onClick={() => open(false)}
        onContextMenu={contextMenuFor(() => open(true))}
      >
        {t('patientsPage.openDossier', 'Ouvrir le dossier')}
      </Button>
      {menu}
    </>
  );
}

/** The next request, not its button: a second Enter must not decide it. */
function focusNext(card: HTMLElement | null): void {
  // Read afresh at every call and in document order, so the next card may belong to the section of
  // another person.
  const cards = [...document.querySelectorAll<HTMLElement>('[data-waiting-request]')];
  // Gives -1 if the card is null or no longer on the page. The line below then picks the first
  // card, if there is one.
  const place = cards.indexOf(card!);
  // Takes the following card, or the preceding one at the end of the list. Of three cards,
  // deciding the one at index 2 finds nothing at 3 and focuses index 1. A single card has no
  // neighbour, and the focus isn't moved.
  (cards[place + 1] ?? cards[place - 1])?.focus();
}
