/*
 * Compares the cards that several doctors have of one person, column by column, and lets each be
 * opened, edited, deleted, updated or merged. `CardComparison` loads the cards, drops those that
 * are gone and closes itself when none is left. `Columns` draws the table and picks two cards from
 * it: the newest, which gets a badge, and the surest, which the others can take over. The list
 * `fields` supplies the rows, the highlighting and the test for outdated cards, so these follow
 * from one definition.
 */
import { Anchor, Badge, Button, Group, Stack, Table, Text } from '@mantine/core';
import { type ReactNode, use, useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { parseMoment, printedDay, printedMoment } from '#shared/dates.ts';
import { addressLines, fullName, joined } from '#shared/documents/people.ts';
import { shownIdentity, trustOfNumber } from '#shared/patients/card.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { foldName } from '#shared/patients/names.ts';
import { areOnePerson, compareCards, personOf } from '#shared/patients/same-person.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { type AnswerOf, makeRequest, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { text, type Text as Words } from '../../data/text.ts';
import { useDoctorName } from '../../shell/context.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useOpenPatient } from '../current-patient.ts';
import { PatientFormModal } from '../form/patient-form.tsx';
import { useHandOver } from '../open/hand-over.ts';
import classes from './card-comparison.module.css';
import { DeleteCards } from './delete-cards.tsx';
import { MergeButtons } from './merge-buttons.tsx';
import { askSamePerson } from './same-person.tsx';
import { UsageDetails } from './usage-details.tsx';
import { type UsageCategory, usageNames } from './usage-names.ts';

/** Identifies a card by doctor and id. */
export interface CardPlace {
  doctorCode: string;
  patientId: number;
}

/**
 * A place with its `card` and `usage`, each of which may be missing.
 */
export type PlacedCard = AnswerOf<'get-practice-cards'>[0];

type Card = NonNullable<PlacedCard['card']>;

/**
 * A field added here becomes a row and also counts in `isOutdated`, so it can make the update
 * button appear. The names are kept as key and French text, since there is no `t` outside a
 * component.
 */
const fields: { name: Words; value(card: Card): string }[] = [
  {
    name: text('patientsPage.table.fullName', 'Nom'),
    value: (card) => joined(' ', card.title, fullName(card)),
  },
  {
    name: text('patientsPage.table.matricule', 'Matricule'),
    // A number without trust counts as empty, both for display and for comparison.
    value: (card) => (trustOfNumber(card) ? formatMatricule(card.matricule) : ''),
  },
  {
    name: text('addOrUpdatePatient.birthDate', 'Date de naissance'),
    value: (card) => printedDay(shownIdentity(card).birth_date),
  },
  {
    name: text('addOrUpdatePatient.phone', 'Téléphone'),
    value: (card) => joined(' · ', card.phone, card.additional_phone),
  },
  { name: text('addOrUpdatePatient.email', 'E-mail'), value: ({ email }) => email ?? '' },
  {
    name: text('patients.address', 'Adresse'),
    value: (card) => joined(', ', ...addressLines(card).slice(1)),
  },
  {
    name: text('addOrUpdatePatient.insurance', 'Caisse de maladie'),
    value: (card) => joined(' + ', card.insurance, card.additional_insurance),
  },
];

/** One person's cards in columns, with their usage. Differences are highlighted. */
export function CardComparison(props: { title: string; cards: readonly CardPlace[]; onClose(): void }) {
  // Only the two identifying values go into the request, whatever else the given objects carry.
  // While a changed list is loading, the former answer stays in view instead of a blank dialog.
  const placed = useAnswer(
    'get-practice-cards',
    { cards: props.cards.map(({ doctorCode, patientId }) => ({ doctorCode, patientId })) },
    { placeholderData: (before) => before },
  );
  // A card that was deleted or joined to another leaves its column.
  const left = placed.data?.filter(({ card, usage }) => card || !usage);
  // `left` drops a place that has usage but no card, and keeps one with neither. It is undefined
  // while loading, which is not a length of 0, so the dialog doesn't close too early.
  useEffect(() => {
    if (left?.length === 0) props.onClose();
  }, [left?.length]);
  // The width follows the number of cards asked for, not of those left: one gives `form`, two give
  // `wide`, and three or more run past the array and give `sheet`.
  return (
    <Dialog
      onClose={props.onClose}
      closeOnClickOutside
      title={props.title}
      size={(['form', 'wide'] as const)[props.cards.length - 1] ?? 'sheet'}
      yOffset="6vh"
      centered={false}
    >
      <Answered by={{ ...placed, data: left }}>
        {(all) => <Columns all={all} onMerged={props.onClose} />}
      </Answered>
    </Dialog>
  );
}

/**
 * Holds the dialogs that start from a column, one state each. Null means closed, and otherwise the
 * state says which cards the dialog is about.
 */
function Columns({ all, onMerged }: { all: readonly PlacedCard[]; onMerged(): void }) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  const [edited, setEdited] = useState<PlacedCard | null>(null);
  const [deleted, setDeleted] = useState<readonly PlacedCard[] | null>(null);
  const [details, setDetails] = useState<(CardPlace & { category: UsageCategory }) | null>(null);
  const newest = newestOf(all);
  // Trust goes before age: of the cards with the highest trust, the newest. If a card of trust 1
  // was edited on Monday and one of trust 0 on Friday, Friday's is `newest` and Monday's is
  // `surest`.
  const surest = newestOf(all.filter((placed) => trustOf(placed) === Math.max(...all.map(trustOf))));
  // The doctor whose window this is. His own patients open here, and those of another doctor go
  // through `handOver`.
  const own = use(WindowDoctor);
  const openPatient = useOpenPatient();
  const handOver = useHandOver();
  const open = ({ doctorCode, patientId }: CardPlace) =>
    doctorCode === own ? openPatient(patientId) : handOver(doctorCode, { patientId });

  // Lets an outdated card take over the surest one. The button calling it is shown only if
  // `isOutdated` holds, which requires both cards to exist; the `!` marks rely on that.
  const update = async (old: PlacedCard) => {
    // The source is the doctor of the surest card, while the request is made for `old.doctorCode`,
    // whose card is to change.
    const { doctorCode: fromDoctor, patientId, card } = surest!;
    try {
      // Cards that don't clearly belong to one person need the user's word. If he declines,
      // nothing is sent and nothing is notified.
      if (!areOnePerson(old.card!, card!) && !(await askSamePerson({ own: old, other: surest! }))) return;
      await makeRequest('bring-patient', { fromDoctor, patientId, isChosen: true }, old.doctorCode);
      notifySuccess(t('practicePatients.synced', 'La fiche est à jour.'));
    } catch (error) {
      notifyError(error);
    }
  };
  // Makes one cell for each card in the order of `all`, which keeps heading, body and footer in
  // line. The name is also the key, so two rows in one section can't share it.
  const row = (name: string, cell: (placed: PlacedCard) => ReactNode) => (
    <Table.Tr key={name}>
      <Table.Th>{name}</Table.Th>
      {all.map((placed) => (
        <Table.Td key={`${placed.doctorCode} ${placed.patientId}`}>{cell(placed)}</Table.Td>
      ))}
    </Table.Tr>
  );
  return (
    <Stack>
      <Table className={classes.table} layout="fixed" withRowBorders={false}>
        <Table.Thead>
          {row('', (placed) => (
            <Group gap="sm">
              {nameOf(placed.doctorCode)}
              {all.length > 1 && placed === newest && (
                <Badge color="green">{t('practicePatients.newestRecord', 'La plus récente')}</Badge>
              )}
            </Group>
          ))}
        </Table.Thead>
        <Table.Tbody>
          {fields.map(({ name, value }) => {
            // Folded values decide on the highlighting, and a missing card takes part as well.
            // `isOutdated` compares unfolded, so an update can be offered without a highlighted
            // row.
            const values = new Set(all.map(({ card }) => foldName(card && value(card))));
            return row(t(name.key, name.french), ({ card }) => (
              <span data-differs={values.size > 1}>{(card && value(card)) || '—'}</span>
            ));
          })}
          {row(t('practicePatients.updatedAt', 'Modifiée le'), ({ card }) =>
            card?.updated_at ? printedMoment(card.updated_at) : '—',
          )}
          {(Object.keys(usageNames) as UsageCategory[]).map((category) =>
            row(
              t(usageNames[category].key, usageNames[category].french),
              ({ usage, doctorCode, patientId }) => {
                // A dash says that the usage isn't known, and a 0 that there is none in this
                // category.
                if (!usage) return '—';
                if (!usage[category])
                  return (
                    <Text span c="dimmed">
                      0
                    </Text>
                  );
                // The date's field is named after the category with `LastAt` added. TypeScript
                // can't follow a name put together like this, hence the cast here and the check
                // for a string below.
                const last = (usage as Record<string, unknown>)[`${category}LastAt`];
                return (
                  <>
                    <Anchor
                      component="button"
                      type="button"
                      onClick={() => setDetails({ doctorCode, patientId, category })}
                    >
                      {usage[category]}
                    </Anchor>
                    {typeof last === 'string' && <Text span c="dimmed">{` · ${printedDay(last)}`}</Text>}
                  </>
                );
              },
            ),
          )}
        </Table.Tbody>
        <Table.Tfoot>
          {row('', (placed) => (
            <Group gap="xs">
              <Button variant="default" size="compact-sm" onClick={() => open(placed)}>
                {t('patientsPage.openDossier', 'Ouvrir le dossier')}
              </Button>
              <Button variant="default" size="compact-sm" onClick={() => setEdited(placed)}>
                {t('patientsPage.modify', 'Modifier')}
              </Button>
              <Button variant="subtle" color="red" size="compact-sm" onClick={() => setDeleted([placed])}>
                {t('commonButtons.delete', 'Supprimer')}
              </Button>
              {surest && isOutdated(placed, surest) && (
                <Button variant="default" size="compact-sm" onClick={() => update(placed)}>
                  {surest === newest
                    ? t('practicePatients.syncFromNewest', 'Reprendre la plus récente')
                    : t('practicePatients.syncFrom', 'Reprendre la fiche de {{doctor}}', {
                        doctor: nameOf(surest.doctorCode),
                      })}
                </Button>
              )}
            </Group>
          ))}
        </Table.Tfoot>
      </Table>
      <Group justify="end">
        {all.length > 1 && (
          <Button variant="subtle" color="red" onClick={() => setDeleted(all)}>
            {t('practicePatients.deleteEverywhere', 'Supprimer partout')}
          </Button>
        )}
        <MergeButtons all={all} onMerged={onMerged} />
      </Group>
      {edited && (
        <WindowDoctor value={edited.doctorCode}>
          <PatientFormModal
            opened
            patientId={edited.patientId}
            onClose={() => setEdited(null)}
            onSaved={() => setEdited(null)}
          />
        </WindowDoctor>
      )}
      {deleted && <DeleteCards cards={deleted} onClose={() => setDeleted(null)} />}
      {details && <UsageDetails of={details} onClose={() => setDetails(null)} />}
    </Stack>
  );
}

/**
 * The time of editing counts before that of the last update, which is what the table shows, so the
 * newest card needn't have the latest date in its column. A card without either gets 0 and ranks
 * as oldest.
 */
const momentOf = ({ card }: PlacedCard): number =>
  parseMoment(card?.edited_at ?? card?.updated_at)?.getTime() ?? 0;

/**
 * A missing card ranks below a trust of 0, so a card that exists with an untrusted number is still
 * preferred to it.
 */
const trustOf = ({ card }: PlacedCard): number => (card ? trustOfNumber(card) : -1);

/**
 * On a tie the earlier card stays: of the moments 100, 200 and 200 the second wins. An empty list
 * gives undefined, since `reduce` starts from that.
 */
const newestOf = (all: readonly PlacedCard[]): PlacedCard | undefined =>
  all.reduce<PlacedCard | undefined>(
    (newest, next) => (newest && momentOf(newest) >= momentOf(next) ? newest : next),
    undefined,
  );

/** Another doctor's card that says something else can take over the surest one at once, unless it is a stranger's. */
function isOutdated({ doctorCode, card }: PlacedCard, surest: PlacedCard): boolean {
  // A second card with the same doctor is never outdated in this sense, since `bring-patient`
  // carries a card from one doctor to another. The surest card itself is ruled out by the same
  // test.
  if (!card || !surest.card || doctorCode === surest.doctorCode) return false;
  // Only a clear `different` rules the update out here. A doubtful pair still gets the button, and
  // `update` then asks whether it is the same person.
  const other = surest.card;
  return (
    compareCards(personOf(card), personOf(other)) !== 'different' &&
    fields.some(({ value }) => value(card) !== value(other))
  );
}
