/*
 * Lists the people of one group of a review and opens two further dialogs from their rows: one to
 * decide on a person, one to see the records that come along. The search hook supplies both the
 * list and the props of the search field, so typing changes the rows. The two dialogs are driven
 * by one state each, where null means closed.
 */
import { Anchor, Table, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { colon } from '../data/text.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { DecisionDialog } from './decision-dialog.tsx';
import { FoundPeople, usePeopleSearch } from './found-people.tsx';
import { type Review, type ShownPerson, shownNewNumber, useFieldName, useFieldValue } from './names.ts';
import { PersonRecordsDialog } from './records-dialogs.tsx';

interface Props {
  /**
   * One of the keys under which the review sorts its people. It goes unchanged to the search hook,
   * which is what limits the list to this group.
   */
  group: keyof Review['people'];
  title: string;
  onClose(): void;
}

/** Everybody of one group of the review, with what changes in a card that is here already. */
export function PeopleDialog({ group, title, onClose }: Props) {
  const { t } = useTranslation();
  // `field` is spread into the text field and `people` is handed to `FoundPeople`, which calls its
  // child function with the rows found. `people` is also read directly further down, to find the
  // current state of an opened person.
  const { people, field } = usePeopleSearch(group);
  // Only the id and the name are needed to show somebody's records, so the state is typed no wider
  // than that.
  const [shown, setShown] = useState<Pick<ShownPerson, 'id' | 'name'> | null>(null);
  // Keeps the person as clicked, but the dialog prefers the one with the same id in the current
  // list, so that it shows a choice just made. The kept copy steps in when the list is loading or
  // a search no longer contains that person. Only people whose choice is `new` or `leave` can be
  // opened; the others have a plain name without a link.
  const [opened, setOpened] = useState<ShownPerson | null>(null);
  // The number cell starts with the number as written in the export, if there is one, else with
  // the card's matricule. An arrow and the new number follow if the person is renumbered or has a
  // written number.
  return (
    <Dialog size="wide" title={title} onClose={onClose} closeOnClickOutside>
      <TextInput label={t('imports.searchPatient', 'Chercher un patient')} {...field} />
      <FoundPeople people={people}>
        {(found) => (
          <>
            <Table.Thead>
              <Table.Tr>
                <Table.Th>{t('imports.patient', 'Patient')}</Table.Th>
                <Table.Th>{t('addOrUpdatePatient.birthDate', 'Date de naissance')}</Table.Th>
                <Table.Th>{t('patientsPage.table.matricule', 'Matricule')}</Table.Th>
                {hasChanges(found) && <Table.Th>{t('imports.changes', 'Changements')}</Table.Th>}
                <Table.Th>{t('imports.brings', 'Dossier')}</Table.Th>
              </Table.Tr>
            </Table.Thead>
            <Table.Tbody>
              {found.map((person) => (
                <Table.Tr key={person.id}>
                  <Table.Td>
                    {person.choice === 'new' || person.choice === 'leave' ? (
                      <Anchor component="button" type="button" onClick={() => setOpened(person)}>
                        {person.name}
                      </Anchor>
                    ) : (
                      person.name
                    )}
                  </Table.Td>
                  <Table.Td>{printedDay(person.birthDate)}</Table.Td>
                  <Table.Td>
                    {person.writtenNumber ?? shownMatricule(person.matricule)}
                    {(person.isRenumbered || person.writtenNumber) &&
                      ` → ${shownNewNumber(person.newMatricule, t)}`}
                  </Table.Td>
                  {hasChanges(found) && (
                    <Table.Td>
                      <Changes of={person} />
                    </Table.Td>
                  )}
                  <Table.Td>
                    <Anchor
                      component="button"
                      type="button"
                      style={{ whiteSpace: 'nowrap' }}
                      onClick={() => setShown(person)}
                    >
                      {t(
                        'imports.counts',
                        'Éléments : {{records}}, documents : {{documents}}, factures : {{invoices}}',
                        person.counts,
                      )}
                    </Anchor>
                  </Table.Td>
                </Table.Tr>
              ))}
            </Table.Tbody>
          </>
        )}
      </FoundPeople>
      {opened && (
        <DecisionDialog
          person={people.data?.find(({ id }) => id === opened.id) ?? opened}
          onClose={() => setOpened(null)}
        />
      )}
      {shown && <PersonRecordsDialog {...shown} onClose={() => setShown(null)} />}
    </Dialog>
  );
}

/**
 * Asked of all the rows found, not of one, so that the heading and the cells of the column appear
 * together. With one changed person among ten, all ten rows get the cell, and nine of them are
 * empty.
 */
const hasChanges = (people: readonly ShownPerson[]) => people.some(({ changes }) => changes.length > 0);

/**
 * Renders one line per changed field. The field serves as React key, so a field must not occur
 * twice in the changes of one person.
 */
function Changes({ of: { changes } }: { of: ShownPerson }) {
  const nameOf = useFieldName();
  const shownValue = useFieldValue();
  // The old value is struck through in front of the new one: for `sex`, from `male` to `female`,
  // the line reads « Sexe », then « Masculin » struck through, then « Féminin ». If the old value
  // is empty, only the new one stands there.
  return changes.map(({ field, from, to }) => (
    <div key={field}>
      <Text span c="dimmed">{`${nameOf(field)}${colon()} `}</Text>
      {from && <s>{shownValue(field, from)}</s>} {shownValue(field, to)}
    </div>
  ));
}
