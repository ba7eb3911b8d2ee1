/*
 * Shows the people of an import review as a searchable table with a checkbox on each row, so that
 * some can be left out. The search text and the rows come from usePeopleSearch, and FoundPeople
 * puts the loading, empty and cut-off states around the rows. A tick is sent as an action at once,
 * and so are the two buttons that change many people in one go. The dialog therefore keeps no
 * selection of its own and has nothing to save when it closes.
 */
import { Button, Checkbox, Group, Table, Text, TextInput } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { formatNumber } from '../data/numbers.ts';
import { useAction } from '../data/operations.ts';
import { Dialog } from '../ui/pages/dialog.tsx';
import { FoundPeople, usePeopleSearch } from './found-people.tsx';
import type { Review } from './names.ts';

/** Lets the user import only some of the patients. */
export function ChoosePeopleDialog({
  review: {
    id: review,
    people: { all, leave },
  },
  onClose,
}: {
  /**
   * The line above the table is computed from the two counts in here: with all = 120 and leave =
   * 20 it says 100 of 120. Once both are equal nobody is ticked, and the button that unticks
   * everybody is disabled.
   */
  review: Review;
  onClose(): void;
}) {
  const { t } = useTranslation();
  const { people, typed, field } = usePeopleSearch('all');
  // One action is used through two instances so that each has its own pending state: a single tick
  // does not set the two buttons spinning. This one sends the id of a person, the other sends the
  // review with a search text.
  const choose = useAction('choose-import-people');
  const chooseAll = useAction('choose-import-people');
  return (
    <Dialog size="wide" title={t('imports.choosePeople', 'Choisir les patients')} onClose={onClose}>
      <TextInput
        label={t('imports.searchPeople', 'Chercher par nom, matricule ou date de naissance')}
        {...field}
      />
      <Group my="sm">
        <Text flex={1}>
          {t('imports.chosenPeople', 'Cochés : {{chosen}} sur {{all}}', {
            chosen: formatNumber(all - leave),
            all: formatNumber(all),
          })}
        </Text>
        <Button
          variant="default"
          disabled={!people.data?.length}
          loading={chooseAll.isPending}
          onClick={() => chooseAll.mutate({ review, q: typed, isTaken: true })}
        >
          {t('imports.chooseFound', 'Cocher tous ceux trouvés')}
        </Button>
        <Button
          variant="default"
          disabled={all === leave}
          loading={chooseAll.isPending}
          onClick={() => chooseAll.mutate({ review, q: '', isTaken: false })}
        >
          {t('imports.chooseNobody', 'Tout décocher')}
        </Button>
      </Group>
      <FoundPeople people={people}>
        {(found) => (
          <Table.Tbody>
            {found.map(({ id, name, birthDate, matricule, choice, canCome, counts }) => (
              <Table.Tr key={id}>
                <Table.Td>
                  <Checkbox
                    label={name}
                    disabled={!canCome}
                    checked={choice !== 'leave'}
                    onChange={(event) => choose.mutate({ id, isTaken: event.currentTarget.checked })}
                  />
                </Table.Td>
                <Table.Td>{printedDay(birthDate)}</Table.Td>
                <Table.Td>{shownMatricule(matricule)}</Table.Td>
                <Table.Td>
                  {t(
                    'imports.counts',
                    'Éléments : {{records}}, documents : {{documents}}, factures : {{invoices}}',
                    counts,
                  )}
                </Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        )}
      </FoundPeople>
    </Dialog>
  );
}
