/*
 * Asks for each person with an unclear match which patient it is: one of the candidates, all of
 * them, a new one, or nobody to import. Conflicts shows the rows in batches of STEP and gives each
 * to Conflict, which builds the options from the row's candidates. The choices aren't kept here:
 * choiceOf supplies them and onChoose reports them, so the parent owns them. The only state is how
 * many rows are shown.
 */
import { Badge, Button, Paper, Radio, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import type { ListChoice, ListPerson, ListRow } from '#shared/imports/lists/person.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { text } from '../../data/text.ts';
import { focusQuestion } from '../focus-question.ts';

/**
 * Also decides which rows count as the first of a batch, so the button and isNext must go by the
 * same number.
 */
const STEP = 20;

interface Props {
  rows: readonly ListRow[];
  choiceOf(row: ListRow): ListChoice;
  /**
   * When false, the option to create a patient is missing from all rows, and choiceOf shouldn't
   * return 'create', as no option would show it.
   */
  mayCreate: boolean;
  /**
   * The index is the row's own, not its place among the rows passed in.
   */
  onChoose(index: number, choice: ListChoice): void;
}

/** The persons of whom only somebody who knows them can tell who they are here. */
export function Conflicts({ rows, choiceOf, mayCreate, onChoose }: Props) {
  const { t } = useTranslation();
  // Only grows, by one batch for each click. Rows that were already drawn stay in place.
  const [most, setMost] = useState(STEP);
  return (
    <Stack maw="60rem" style={{ overflow: 'auto' }}>
      <Text c="dimmed">
        {t(
          'personLists.conflictsHint',
          'Ces personnes ressemblent à un patient, ou quelqu’un d’autre a leur matricule. Sans votre choix, elles ne sont pas importées.',
        )}
      </Text>
      {rows.slice(0, most).map((row, place) => (
        <Conflict
          key={row.index}
          row={row}
          isNext={place > 0 && place % STEP === 0}
          choice={choiceOf(row)}
          mayCreate={mayCreate}
          onChoose={(choice) => onChoose(row.index, choice)}
        />
      ))}
      {rows.length > most && (
        <Button variant="default" onClick={() => setMost(most + STEP)}>
          {t('imports.showMore', 'Afficher les suivantes')}
        </Button>
      )}
    </Stack>
  );
}

/**
 * Badge texts by the matchedBy code of a candidate. A code that isn't listed finds nothing, and
 * the candidate is then shown without a badge.
 */
const reasons = {
  name: text('patientsPerfactiveImport.matchedBy.name', 'même nom'),
  similarName: text('patientsPerfactiveImport.matchedBy.similarName', 'nom semblable'),
  phone: text('patientsPerfactiveImport.matchedBy.phone', 'même téléphone'),
  matricule: text('patientsPerfactiveImport.matchedBy.matricule', 'même matricule'),
  contact: text('patientsDoctenaImport.matchedBy.contact', 'même téléphone ou adresse e-mail'),
  contactAndName: text('patientsDoctenaImport.matchedBy.contactAndName', 'même contact et même nom'),
  nameAndBirthDate: text(
    'patientsDoctenaImport.matchedBy.nameAndBirthDate',
    'même nom, date de naissance égale ou proche',
  ),
  nameOtherBirthDate: text(
    'patientsDoctenaImport.matchedBy.nameOtherBirthDate',
    'même nom, autre date de naissance',
  ),
  birthDate: text('patientsDoctenaImport.matchedBy.birthDate', 'même date de naissance'),
};

interface ConflictProps {
  row: ListRow;
  /** The first of those that were added below. */
  isNext: boolean;
  /**
   * One of the values of the radios below: 'patient:' with the candidate's id, 'all', 'create' or
   * 'skip'. Whoever reads the choice depends on these exact forms.
   */
  choice: ListChoice;
  mayCreate: boolean;
  onChoose(choice: ListChoice): void;
}

function Conflict({ row, isNext, choice, mayCreate, onChoose }: ConflictProps) {
  const { t } = useTranslation();
  // A row may come without candidates. It then only offers to skip the person and, where allowed,
  // to create a patient.
  const { person, candidates = [], suggested } = row;
  // Only some lists tell that several cards are one person's.
  const hasAll = suggested !== undefined;
  // React hands the card to focusQuestion when it appears, if it opens a new batch. With steps of
  // 20 these are the places 20, 40 and so on; place 0 is left out, so the first batch doesn't move
  // the focus.
  return (
    <Paper withBorder p="md" ref={isNext ? focusQuestion : undefined}>
      <Radio.Group
        label={<b>{`${person.surname} ${person.name}`}</b>}
        description={detailsOf(person)}
        inputWrapperOrder={['label', 'description', 'input']}
        value={choice}
        onChange={(value) => onChoose(value as ListChoice)}
      >
        <Stack gap="sm" mt="sm">
          {candidates.map(({ id, name, birthDate, matricule, address, phone, email, matchedBy }) => {
            // The cast only satisfies the type checker. The lookup can still give undefined, which
            // is why the badge depends on it.
            const reason = reasons[matchedBy as keyof typeof reasons];
            return (
              <Radio
                key={id}
                value={`patient:${id}`}
                label={
                  <>
                    {t('imports.isSame', 'C’est la même personne que')} <b>{name}</b>{' '}
                    {reason && <Badge color="gray">{t(reason.key, reason.french)}</Badge>}
                  </>
                }
                description={joined(printedDay(birthDate), matricule, address, phone, email)}
              />
            );
          })}
          {candidates.length > 1 && hasAll && (
            <Radio value="all" label={t('patientsDoctenaImport.all', 'Toutes ces fiches sont la sienne')} />
          )}
          {mayCreate && (
            <Radio
              value="create"
              label={t(
                'patientsPerfactiveImport.createNewOption',
                'C’est quelqu’un d’autre : créer un patient',
              )}
            />
          )}
          <Radio value="skip" label={t('patientsPerfactiveImport.skipOption', 'Ne pas importer')} />
        </Stack>
      </Radio.Group>
    </Paper>
  );
}

/**
 * What the list says about the person, in the same style as the candidates' descriptions so that
 * both can be compared. The parts of the address are joined by spaces first and count as one text:
 * 12, Grand-Rue, L-1234 and Wiltz give "12 Grand-Rue L-1234 Wiltz".
 */
const detailsOf = ({
  birthDate,
  matricule,
  address,
  houseNumber,
  postalCode,
  city,
  phones,
  emails,
}: ListPerson) =>
  joined(
    printedDay(birthDate),
    formatMatricule(matricule),
    [houseNumber, address, postalCode, city].filter(Boolean).join(' '),
    ...phones,
    ...emails,
  );

/**
 * Drops repeated and empty texts and keeps the order of the first occurrences: 'a', '', 'a', 'b'
 * give "a · b". A number that is listed twice thus appears once.
 */
const joined = (...texts: string[]): string => [...new Set(texts)].filter(Boolean).join(' · ');
