/*
 * Searches the people of a review and shows them in a scrolling table. The hook holds the typed
 * text and the query, the component draws its result, and the caller supplies the table body and
 * places the text field.
 */
import { Table, Text } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { type ChangeEvent, type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../data/operations.ts';
import { Answered, Empty, type QueryState } from '../ui/pages/states.tsx';
import type { Review, ShownPerson } from './names.ts';

/**
 * Serves both as the limit of the request and as the sign that there may be more: a list of
 * exactly 200 brings up the hint to search.
 */
const MOST = 200;

/** Searches a group of the review. `field` belongs to the text field. */
export function usePeopleSearch(group: keyof Review['people']) {
  const [typed, setTyped] = useState('');
  // The request waits until typing has paused for 200 ms, so a quickly typed name asks once and
  // not for each letter.
  const [q] = useDebouncedValue(typed, 200);
  // The former rows stay as placeholder until the new ones arrive; otherwise the table would
  // vanish at every new search.
  const people = useAnswer(
    'list-import-people',
    { group, q, most: MOST },
    { placeholderData: (before) => before },
  );
  const onChange = (event: ChangeEvent<HTMLInputElement>) => setTyped(event.currentTarget.value);
  return { people, typed, field: { type: 'search', 'data-autofocus': true, value: typed, onChange } };
}

interface Props {
  people: QueryState<ShownPerson[]>;
  /** The content of the table. */
  children(found: readonly ShownPerson[]): ReactNode;
}

export function FoundPeople({ people, children }: Props) {
  const { t } = useTranslation();
  return (
    <Answered by={people} empty={<Empty>{t('imports.noPatient', 'Aucun patient trouvé.')}</Empty>}>
      {(found) => (
        <>
          <Table.ScrollContainer minWidth="100%" maxHeight="55vh">
            <Table stickyHeader>{children(found)}</Table>
          </Table.ScrollContainer>
          {found.length === MOST && (
            <Text c="dimmed">
              {t('imports.firstPatients', 'Les {{count}} premiers : cherchez pour voir les autres.', {
                count: MOST,
              })}
            </Text>
          )}
        </>
      )}
    </Answered>
  );
}
