import { CloseButton, TextInput } from '@mantine/core';
import { IconFilter } from '@tabler/icons-react';
import { type ReactNode, useDeferredValue, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { foldName } from '#shared/patients/names.ts';

/**
 * A filter field for a list in memory: each typed word must occur in a row, ignoring accents. `const [filter, shown]
 * = useRowFilter(rows, (row) => [row.name, row.city])`.
 */
export function useRowFilter<Row extends object>(
  rows: readonly Row[] | undefined,
  textsOf: (row: Row) => readonly (string | number | null | undefined)[],
): [field: ReactNode, shown: readonly Row[] | undefined] {
  const [field, words] = useFilterField();
  const folded = useMemo(() => new WeakMap<Row, string>(), [rows]);
  const textOf = (row: Row) => {
    const text = folded.get(row) ?? foldName(textsOf(row).join('\n'));
    folded.set(row, text);
    return text;
  };
  const shown = useMemo(
    () =>
      words ? rows?.filter((row) => words.split(' ').every((word) => textOf(row).includes(word))) : rows,
    [rows, words],
  );
  return [field, shown];
}

/** Only the field and its normalised words, for a list that the back end filters. */
export function useFilterField(): [field: ReactNode, words: string] {
  const { t } = useTranslation();
  const [typed, setTyped] = useState('');
  const words = foldName(useDeferredValue(typed)).split(' ').filter(Boolean).join(' ');
  const label = t('ui.filter', 'Filtrer la liste');
  const field = (
    <TextInput
      aria-label={label}
      placeholder={label}
      leftSection={<IconFilter size={16} />}
      rightSection={
        typed && (
          <CloseButton
            size="sm"
            tabIndex={-1}
            aria-label={t('ui.clear', 'Effacer')}
            onClick={() => setTyped('')}
          />
        )
      }
      autoComplete="off"
      w="20rem"
      value={typed}
      onChange={(event) => setTyped(event.currentTarget.value)}
      // Take the focus when the page opens, but not from a tab that was just chosen.
      autoFocus={document.activeElement === document.body}
      onKeyDown={(event) => {
        if (event.key === 'Escape') setTyped('');
        if (event.key !== 'ArrowDown') return;
        // The key would go on to scroll the first row out of sight.
        event.preventDefault();
        document.querySelector<HTMLElement>('[role=grid]')?.focus();
      }}
    />
  );
  return [field, words];
}
