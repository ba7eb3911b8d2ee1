/*
 * Offers to bring patient cards up to the values that the app holds. `updateOf` makes a list of
 * one update or none, so the lists of a patient and his relatives can be put together and handed
 * to `AppData`. One button then saves them in turn: `apply` walks through the updates, and `save`
 * stores one card and asks the user where the person is in doubt. Without updates nothing is
 * rendered.
 */
import { Button, Group, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { joined } from '#shared/documents/people.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { compareCards } from '#shared/patients/same-person.ts';
import { notifyFailure, notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, useRequest } from '../../data/operations.ts';
import { colon, type Text as Label, text } from '../../data/text.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import classes from './queue.module.css';

type Difference = AnswerOf<'agenda-app-differences'>[number]['changedFields'][number];

/** A card, and what its patient keeps otherwise in the app. */
export interface AppUpdate {
  patientId: number;
  label: string;
  changedFields: readonly Difference[];
}

/** Shows what the app knows otherwise than the cards of a patient and his family, and takes it over at once. */
export function AppData({ updates, ownCard }: { updates: readonly AppUpdate[]; ownCard: number | null }) {
  const { t } = useTranslation();
  const ask = useRequest();
  const [isSaving, setSaving] = useState(false);

  const isSamePerson = (message: string) =>
    confirm({
      title: t('calendar.family.sameNumberTitle', 'Est-ce la même personne ?'),
      message,
      yes: t('calendar.family.sameNumberYes', 'Oui, mettre la fiche à jour'),
    });

  /** False if the user finds that the card is another person's, or the new number is. */
  async function save({ patientId, label, changedFields }: AppUpdate): Promise<boolean> {
    // The field `name` is the first name. Any verdict of `compareCards` but 'different' passes
    // without a question, so a mere change of spelling needn't stop the user if it is judged so.
    const named = changedFields.find(({ field }) => field === 'name');
    if (named && compareCards({ name: named.local }, { name: named.backend }) === 'different') {
      // The account may be linked to the wrong card.
      const question = t(
        'calendar.family.otherNameText',
        'Sur la fiche, le prénom « {{before}} » deviendra « {{after}} ».',
        { before: named.local, after: named.backend },
      );
      // Leaves before anything is sent, so a card that is refused here keeps its old values.
      if (!(await isSamePerson(question))) return false;
    }
    // Turns the list into the fields to store: `{ field: 'city', local: 'Esch', backend: 'Mamer'
    // }` becomes `{ city: 'Mamer' }`. Fields that don't differ aren't sent.
    const card = Object.fromEntries(changedFields.map(({ field, backend }) => [field, backend]));
    // The first try goes without a consent. An answer without success is taken to mean that the
    // new matricule stands on a colleague's card, while a thrown error passes on to `apply`.
    const answer = await ask('update-patient-from-app', { patientId, ...card });
    if (answer.success) return true;
    const question = t(
      'calendar.family.sameNumberText',
      'Le nouveau matricule de {{name}} figure déjà chez un confrère, sur une fiche du même nom.',
      { name: label },
    );
    if (!(await isSamePerson(question))) return false;
    // Sends the same fields once more, now with the user's consent to the shared number.
    await ask('update-patient-from-app', { patientId, ...card, confirmSameNumberOwner: true });
    return true;
  }

  // Goes one card at a time, since `save` may open a question and two of them would compete for
  // the user. A card that fails is reported under its own label and doesn't keep the next ones
  // from being saved.
  async function apply() {
    setSaving(true);
    const title = t('calendar.toast.updateError', 'La mise à jour a échoué');
    let isWhole = true;
    for (const update of updates)
      try {
        // `save` must stand before `&&`. The other way round, the first refusal would make
        // `isWhole` false and the cards after it would be skipped.
        isWhole = (await save(update)) && isWhole;
      } catch (error) {
        isWhole = false;
        notifyFailure(`${title}${colon()} ${update.label}`, error);
      }
    // Reached after a failure too, since the errors are caught inside the loop.
    setSaving(false);
    // One refusal or failure is enough to withhold this message. A failure has shown its own by
    // then, and a refusal needs none.
    if (isWhole) notifySuccess(t('calendar.family.updateSuccess', 'Les fiches sont à jour.'));
  }

  // Stands below the hooks, which React must meet in the same order in each render. Further down,
  // a label is left out if the single update is for the entry's own card, whose name the user
  // needn't be told.
  if (!updates.length) return null;
  return (
    <Group gap="xs" className={classes.block} data-app-data>
      <div>
        <Text c="dimmed">{t('calendar.family.changedInApp', 'Modifié dans l’application')}</Text>
        {updates.map(({ patientId, label, changedFields }) => (
          <Text key={patientId}>
            {(updates.length > 1 || patientId !== ownCard) && <b>{label} · </b>}
            {changedFields.map((difference, index) => (
              <DifferenceChip
                key={difference.field}
                {...difference}
                isLast={index === changedFields.length - 1}
              />
            ))}
          </Text>
        ))}
      </div>
      <Button variant="default" size="compact-sm" loading={isSaving} onClick={apply}>
        {t('calendar.family.applyAppData', 'Mettre à jour')}
      </Button>
    </Group>
  );
}

/**
 * Shows the card's value struck through and the app's value after it. An empty value on the card
 * becomes a dash, which isn't struck through.
 */
function DifferenceChip({ field, local, backend, isLast }: Difference & { isLast: boolean }) {
  const { t } = useTranslation();
  // Formats the matricule for display alone. `save` sends the value as it came.
  const shown = (value: string) => (field === 'matricule' ? formatMatricule(value) : value);
  const label = labels[field];
  return (
    <span>
      {t(label.key, label.french)}
      {colon()}{' '}
      <Text span c="dimmed" td={local ? 'line-through' : undefined}>
        {shown(local) || '—'}
      </Text>{' '}
      <Text span c="var(--mantine-color-blue-text)">
        {shown(backend)}
      </Text>
      {!isLast && '; '}
    </span>
  );
}

/**
 * The `Record` type demands a label for each field that the operation can report, so a new field
 * there fails the type check until it is named here.
 */
const labels: Record<Difference['field'], Label> = {
  name: text('addOrUpdatePatient.name', 'Prénom'),
  surname: text('addOrUpdatePatient.surname', 'Nom'),
  maidenName: text('addOrUpdatePatient.maidenName', 'Nom de naissance'),
  matricule: text('addOrUpdatePatient.matricule', 'Matricule'),
  phone: text('addOrUpdatePatient.phone', 'Téléphone'),
  postalCode: text('addOrUpdatePatient.postalCode', 'Code postal'),
  city: text('addOrUpdatePatient.city', 'Localité'),
  country: text('addOrUpdatePatient.country', 'Pays'),
  title: text('addOrUpdatePatient.title', 'Titre'),
  birthDate: text('addOrUpdatePatient.birthDate', 'Date de naissance'),
  insurance: text('addOrUpdatePatient.insurance', 'Caisse de maladie'),
  additionalInsurance: text('addOrUpdatePatient.additionalInsurance', 'Assurance complémentaire'),
  email: text('addOrUpdatePatient.email', 'E-mail'),
  address: text('addOrUpdatePatient.address', 'Rue'),
  houseNumber: text('addOrUpdatePatient.houseNumber', 'Numéro'),
};

/** The updates of an entry's own card and of his relatives' cards. */
export const updateOf = (
  patientId: number | null,
  label: (string | null | undefined)[],
  changedFields: readonly Difference[] = [],
): AppUpdate[] =>
  patientId && changedFields.length ? [{ patientId, label: joined(' ', ...label), changedFields }] : [];
