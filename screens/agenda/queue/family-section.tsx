/*
 * Finds the app accounts and families of the day's patients and shows a patient's family with what
 * can be done for each member. `useAppAccounts` gives the account of an entry, and `useFamilies`
 * reads the families for such accounts. `FamilySection` lists the members: one who is fully linked
 * can be opened, and the others get `MemberChoices`, whose choice goes to `useFamilyImport`. The
 * patient needs a card of his own before a relative can be linked.
 */
import { Badge, Button, Group, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { printedDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { monthsOn } from '#shared/patients/card.ts';
import { birthDateFromMatricule, formatMatricule } from '#shared/patients/matricule.ts';
import { isSamePerson } from '#shared/patients/names.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { relationName } from '../../patients/form/relation-names.ts';
import { RECORD_PATH } from '../../patients/open/open-patients.ts';
import { PatientPicker } from '../../patients/search/patient-picker.tsx';
import { type FamilyMember, memberName, useFamilyImport } from './family-import.tsx';
import classes from './queue.module.css';
import type { QueueHost } from './queue-entry.tsx';

/** Reads the families of these patients at once, by account. Those that are known stay while others are read. */
export function useFamilies(accounts: readonly (number | null)[], doctor?: string) {
  // Drops missing accounts and duplicates, and sorts the rest as numbers, so the same patients
  // make the same input whatever their order: `[12, null, 5, 12]` becomes `[5, 12]`.
  const patientIds = [...new Set(accounts.flatMap((account) => account || []))].sort((a, b) => a - b);
  // An empty list asks nothing. `doctor` is put into the options only if it is given.
  return useAnswer(
    'patient-families',
    { patientIds },
    { ...(doctor && { doctor }), enabled: patientIds.length > 0, placeholderData: (before) => before },
  ).data;
}

/**
 * Finds the accounts of a day's patients in the app. One who was booked without the app may still use it: then his card
 * knows the account.
 */
export function useAppAccounts(entries: readonly Appointment[], isOnline: boolean) {
  // Asks about entries that have a card but no account. One with `patientId` 3 needs no look at
  // its card, one with just card 80 adds 80, and one with neither adds nothing.
  const asked = entries.flatMap((entry) => (entry.patientId ? [] : (entry.externalPatientId ?? [])));
  const ids = [...new Set(asked)].sort((a, b) => a - b);
  const enabled = isOnline && ids.length > 0;
  const cards = useAnswer(
    'get-patients-by-ids',
    { ids },
    { enabled, placeholderData: (before) => before },
  ).data;
  // The entry's own account comes first, then the one on its card. The result is null if neither
  // is known, which is also the case while the cards are still being read. Cards kept from an
  // earlier answer do no harm, since the match is by id.
  return ({ patientId, externalPatientId }: Appointment): number | null =>
    patientId ?? cards?.find(({ id }) => id === externalPatientId)?.backend_patient_id ?? null;
}

interface Props {
  members: readonly FamilyMember[];
  /** The patient's own card and account. Without a card, nobody can be related to it. */
  patientId: number | null;
  /**
   * Needed even without a card, as the family is the one of this account.
   */
  account: number;
  host: QueueHost;
}

/** The family that a patient keeps in the app, each with his card or the way to it. */
export function FamilySection({ members, patientId, account, host }: Props) {
  const { t } = useTranslation();
  // `patientId` may be null here. The choices that call `importMember` are rendered only if there
  // is a card, so no import starts without one.
  const { isImporting, importMember } = useFamilyImport({
    anchorLocalPatientId: patientId!,
    anchorBackendPatientId: account,
  });
  // Opening the record takes both the relation and the linked account. If one of the two is
  // missing, the member gets the choices instead. `isImporting` is shared by the whole list, so
  // one running import disables the choices of every member.
  return (
    <Stack gap={4} className={classes.block}>
      <Text c="dimmed">{t('calendar.family.sectionTitle', 'Famille dans l’application')}</Text>
      {!patientId && (
        <Text>
          {t('calendar.family.createAnchorFirst', 'Liez d’abord ce patient à une fiche, puis sa famille.')}
        </Text>
      )}
      {members.map((member) => (
        <Group key={member.patientId} gap="xs" data-family-member={member.patientId}>
          <MemberLine member={member} />
          {member.relationExistsLocally && member.backendIdLinked ? (
            <Button
              variant="subtle"
              size="compact-sm"
              onClick={() =>
                host.openPage(RECORD_PATH, { patientId: member.localPatientId }).catch(notifyError)
              }
            >
              {t('patientsPage.openDossier', 'Ouvrir le dossier')}
            </Button>
          ) : (
            patientId && (
              <MemberChoices
                member={member}
                isBusy={isImporting}
                onChoose={(id) => importMember(member, id)}
              />
            )
          )}
        </Group>
      ))}
    </Stack>
  );
}

export function MemberLine({ member, note }: { member: FamilyMember; note?: string | false | null }) {
  const { t } = useTranslation();
  // Falls back on the number from the member's card if the app has none.
  const matricule = member.matricule || member.localDossier?.matricule;
  // Cuts a time off the date: '2015-03-09T00:00:00Z' becomes '2015-03-09'. Without a birth date,
  // it is worked out from the matricule.
  const born = member.birthDate?.slice(0, 10) || birthDateFromMatricule(matricule);
  // Counts whole years, rounded down: 131 months make 10 years. Without a known birth date no age
  // is worked out.
  const age =
    born &&
    t('calendar.family.ageSuffix', {
      count: Math.floor(monthsOn(born) / 12),
      defaultValue_one: '{{count}} an',
      defaultValue_other: '{{count}} ans',
    });
  return (
    <>
      <Badge variant="default">{relationName(t, member.relationshipType)}</Badge>
      <Text fw={600}>{memberName(member)}</Text>
      <Text c="dimmed">{joined(' · ', formatMatricule(matricule), age, note || '')}</Text>
    </>
  );
}

/** The cards that may be a member's, a search for another one, and a new card. */
function MemberChoices(props: { member: FamilyMember; isBusy: boolean; onChoose(cardId?: number): void }) {
  const { member, isBusy, onChoose } = props;
  const { t } = useTranslation();
  const [isSearching, setSearching] = useState(false);
  const small = { size: 'compact-sm', disabled: isBusy } as const;
  const wrapping = { ...small, h: 'auto', py: 3, styles: { label: { whiteSpace: 'normal' } } } as const;
  const { localPatientId, localMatches, otherDoctorMatch } = member;
  // The member has a card, but his relation or his account isn't linked yet, or `FamilySection`
  // would show the button for the record. No other card is offered then.
  if (localPatientId)
    return (
      <>
        <Badge color="gray" variant="dot">
          {t('calendar.family.notLinked', 'Non lié')}
        </Badge>
        <Button variant="default" {...small} onClick={() => onChoose(localPatientId)}>
          {t('calendar.family.addToDossier', 'Lier à la famille')}
        </Button>
      </>
    );

  const person = { name: member.firstName, surname: member.lastName, maidenName: member.maidenName };
  // Gives a note for the button if the names on the card and in the app don't agree, so the user
  // notices it before he links. Cards that agree get none.
  const differs = (card: Parameters<typeof isSamePerson>[1]) =>
    isSamePerson(person, card)
      ? null
      : t('calendar.family.nameDiffersInApp', 'autre nom que dans l’application');
  // Taking over a colleague's card and creating a new one both call `onChoose` without an id and
  // so send the same request. That is why the two buttons exclude each other, and the label tells
  // the user what to expect. Linking to a listed card or to one from the search passes its id.
  return (
    <>
      {otherDoctorMatch && (
        <Button variant="default" {...wrapping} onClick={() => onChoose()}>
          {t('calendar.queue.takeOver', 'Reprendre la fiche de {{name}} chez {{doctor}}', {
            name: fullName(otherDoctorMatch),
            doctor: otherDoctorMatch.doctorName ?? otherDoctorMatch.doctorCode,
          })}
        </Button>
      )}
      {localMatches.map((card) => (
        <Button key={card.id} variant="default" {...wrapping} onClick={() => onChoose(card.id)}>
          {t('calendar.family.linkTo', 'Lier à {{card}}', {
            card: joined(
              ' · ',
              fullName(card),
              formatMatricule(card.matricule) || printedDay(card.birthDate),
              differs(card),
            ),
          })}
        </Button>
      ))}
      {!otherDoctorMatch && (
        <Button variant="default" {...small} onClick={() => onChoose()}>
          {t('calendar.family.createDossier', 'Créer la fiche')}
        </Button>
      )}
      {isSearching ? (
        <PatientPicker
          autoFocus
          size="xs"
          disabled={isBusy}
          aria-label={t('calendar.family.linkExisting', 'Chercher une fiche')}
          value={null}
          onChange={(id) => id && onChoose(id)}
        />
      ) : (
        <Button variant="subtle" {...small} onClick={() => setSearching(true)}>
          {t('calendar.family.linkExisting', 'Chercher une fiche')}
        </Button>
      )}
    </>
  );
}
