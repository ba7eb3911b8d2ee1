import { Stack, Text } from '@mantine/core';
import i18next from 'i18next';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { isSamePerson } from '#shared/patients/names.ts';
import { compareCards, type Person, personOf } from '#shared/patients/same-person.ts';
import { type AnswerOf, fetchAnswer, makeRequest } from '../data/operations.ts';
import { FamilyRelationsList, RelationsLimitation } from '../patients/form/family-relations-list.tsx';
import { confirm } from '../ui/pages/confirm.tsx';

export type CardAccount = AnswerOf<'dossier-app-account'> & { card: string };

/** Reads which account of the patient app a card has, beside the card's name. */
export async function readCardAccount(patientId: number, doctor: string | undefined): Promise<CardAccount> {
  const [account, card] = await Promise.all([
    makeRequest('dossier-app-account', { patientId }, doctor),
    fetchAnswer('get-patient', { id: patientId }, doctor),
  ]);
  return { ...account, card: fullName(card ?? {}) };
}

/** Whether a card goes by the name and birth date of a patient of the agenda. */
function isNamedAlike(patient: Person, card: Person): boolean {
  const verdict = compareCards(patient, card);
  return verdict === 'same' || (verdict === 'ask' && isSamePerson(patient, card));
}

const confirmSamePerson = (message: string): Promise<boolean> =>
  confirm({
    title: i18next.t('addOrUpdatePatient.samePersonTitle', 'Est-ce la même personne ?'),
    message,
    yes: i18next.t('addOrUpdatePatient.isSamePerson', 'Oui, la même'),
  });

/**
 * Links a patient without the app to a card. If it seems to be somebody else's, the user is asked first; false if he says
 * no. `isSure` if the card was just made for him.
 */
export async function linkTempPatient(
  id: number,
  patient: Person,
  externalPatientId: number,
  { doctor, isSure = false }: { doctor: string | undefined; isSure?: boolean },
): Promise<boolean> {
  const card = isSure ? null : await fetchAnswer('get-patient', { id: externalPatientId }, doctor);
  const isAsked = card !== null && !isNamedAlike(patient, personOf(card));
  const message = i18next.t(
    'calendar.queue.otherName',
    'La fiche est au nom de {{card}}, le rendez-vous à celui de {{patient}}. Il prendra le nom de la fiche.',
    { card: fullName(card ?? {}), patient: fullName(patient) },
  );
  if (isAsked && !(await confirmSamePerson(message))) return false;
  const options = { verified: isSure || isAsked };
  await makeRequest('link-temp-patient', { id, externalPatientId, options }, doctor);
  return true;
}

/**
 * Links an account to a card. If the card has another account, or seems to be somebody else's, the user is asked first;
 * false if he says no.
 */
export async function linkAppPatient(
  id: number,
  owner: Person,
  externalPatientId: number,
  doctor: string | undefined,
): Promise<boolean> {
  const card = await fetchAnswer('get-patient', { id: externalPatientId }, doctor);
  // The card's documents go to the account.
  const message = i18next.t(
    'calendarLinks.otherName',
    'La fiche est au nom de {{card}}, le compte à celui de {{account}}. Il recevra les documents de cette fiche.',
    { card: fullName(card ?? {}), account: fullName(owner) },
  );
  if (card && !isNamedAlike(owner, personOf(card)) && !(await confirmSamePerson(message))) return false;
  const target = await readCardAccount(externalPatientId, doctor);
  const other = target.backendPatientId === id ? null : target.backendPatientId;
  const isSure =
    !other ||
    (await confirm({
      title: i18next.t('calendar.family.relinkTitle', 'Remplacer la liaison de cette fiche ?'),
      message: (
        <Stack gap="xs">
          <LostAccount {...target} />
          <RelationsLimitation />
        </Stack>
      ),
      yes: i18next.t('calendar.family.relinkConfirmButton', 'Remplacer la liaison'),
    }));
  if (!isSure) return false;
  const options = { verified: true, replacedBackendPatientId: other };
  await makeRequest('link-app-patient', { id, externalPatientId, options }, doctor);
  return true;
}

/** What a card loses when another account takes the place of its own. */
export function LostAccount({ card, familyRelations }: CardAccount) {
  const { t } = useTranslation();
  return (
    <Stack gap="xs">
      <Text c="var(--mantine-color-orange-text)">
        {t(
          'calendarLinks.targetLinkedToOtherAccount',
          'La fiche de {{dossier}} est liée à un autre compte de l’application. Elle le perdra.',
          { dossier: card },
        )}
      </Text>
      <FamilyRelationsList relations={familyRelations} dossier={card} />
    </Stack>
  );
}
