/*
 * Edits the dated values of each index and saves the changed indexes together. The stored answer
 * is shown until a first change copies an index into `edits`, which from then on feeds its fields.
 * `entriesOf` turns a stored index into editable rows and `valuesOf` turns rows back into plain
 * values, so everything that is saved or compared passes through both. Saving writes one index
 * after the other, fetches the list anew and only then drops the edits.
 */
import { ActionIcon, Badge, Button, Group, Text } from '@mantine/core';
import { IconPlus, IconX } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { readDecimal } from '#shared/billing/codes/cns-codes.ts';
import {
  type CnsIndex,
  type CnsIndexValue,
  findInvalidIndexValue,
} from '#shared/billing/codes/cns-indexes.ts';
import { printedDay } from '#shared/dates.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { colon } from '../../data/text.ts';
import { useRecordEdits } from '../../ui/edit/use-record-edit.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { DecimalField } from './decimal-field.tsx';

/**
 * The key identifies a row for React while its date is being changed. Were the date itself the
 * key, each new date would remount the row and the field would lose its focus. `valuesOf` strips
 * it before saving.
 */
type Entry = CnsIndexValue & { key: string };

/** The dated values of each nomenclature's index. An act costs what the index was on its day. */
export function CnsIndexesPage() {
  const { t } = useTranslation();
  const today = useToday();
  const saveEdit = useRecordEdits('update-cns-index');
  const indexes = useAnswer('get-cns-indexes', {});
  /** The values of each edited index, and the index as it was when its typing began. */
  const [edits, setEdits] = useState<Record<number, { begun: CnsIndex; entries: Entry[] }>>({});
  // An index counts as edited from its first change on, even if the old value is typed back.
  // Indexes without an entry here are neither checked nor sent.
  const edited = Object.values(edits);
  const save = useMutation({
    async mutationFn() {
      // One at a time: a failure ends the loop, leaving the earlier indexes saved and the later
      // ones unsent. The edits are cleared only on success, so what was typed stays on the screen.
      for (const { begun, entries } of edited) {
        const edit = {
          record: begun,
          // Goes through `entriesOf`, so that an index without history reads as the single dated
          // value the user saw, in the same shape and order as the values that are saved.
          read: (index: CnsIndex) => ({ history: valuesOf(entriesOf(index)) }),
          write: ({ history }: { history: CnsIndexValue[] }) => ({
            nomenclature: begun.nomenclature,
            history,
          }),
          describe: () => ({ name: begun.name, show: shownValues }),
        };
        // The rows are sorted and freed of their keys here, not while typing, so a row doesn't
        // jump when its date changes.
        await saveEdit(edit, { history: valuesOf(entries) });
      }
      // Awaited before `onSuccess` clears the edits. Otherwise the fields would fall back to the
      // old answer until the new one arrived.
      await indexes.refetch();
    },
    onError: notifyError,
    onSuccess() {
      setEdits({});
      notifySuccess(t('cnsIndicesPage.updated', 'Indices enregistrés.'));
    },
  });
  return (
    <SettingsPage>
      <Answered by={indexes}>
        {(stored) => (
          <Form
            isPage
            submit={t('ui.save', 'Enregistrer')}
            isChanged={edited.length > 0}
            isComplete={edited.every(
              ({ entries }) => !findInvalidIndexValue(entries) && inForce(entries, today),
            )}
            onSubmit={() => save.mutateAsync()}
          >
            <Text c="dimmed">
              {t(
                'cnsIndicesPage.hint',
                'Un acte est calculé avec l’indice en vigueur à sa date. Les factures déjà écrites ne changent pas.',
              )}
            </Text>
            {stored
              .filter(({ name }) => name !== 'Other')
              .map((index) => (
                <IndexValues
                  key={index.nomenclature}
                  index={index}
                  entries={edits[index.nomenclature]?.entries ?? entriesOf(index)}
                  onChange={(entries) =>
                    setEdits((edits) => {
                      // The first change fixes `begun`, and later ones keep it even if a refetch
                      // has brought a newer index. It must stay the version the user started from,
                      // since the save passes it on as the record.
                      const begun = edits[index.nomenclature]?.begun ?? index;
                      return { ...edits, [index.nomenclature]: { begun, entries } };
                    })
                  }
                />
              ))}
          </Form>
        )}
      </Answered>
    </SettingsPage>
  );
}

/** An index without dated values has always held, and must go on pricing older acts once a new value is added. */
const entriesOf = ({ history, cns_index }: CnsIndex): Entry[] =>
  (history ?? [{ valid_from: '2000-01-01', cns_index }])
    .map((value) => ({ ...value, key: value.valid_from }))
    .reverse();

/** By day, so that a colleague's added value finds its place among them. */
const valuesOf = (entries: readonly Entry[]): CnsIndexValue[] =>
  entries
    .map(({ valid_from, cns_index }) => ({ valid_from, cns_index }))
    .sort((one, other) => other.valid_from.localeCompare(one.valid_from));

/**
 * The parameter is `unknown` because the same function shape serves fields of other types. Here it
 * is the `history` list, printed with one value per line.
 */
const shownValues = (values: unknown) =>
  (values as CnsIndexValue[])
    .map(({ valid_from, cns_index }) => `${printedDay(valid_from)}${colon()} ${cns_index}`)
    .join('\n');

/**
 * Days are compared as text, which works because year, month and day stand in that order. With
 * values from 2023-04-01, 2024-09-01 and 2099-01-01 and today 2024-10-05, the last is filtered out
 * and the second wins. Rows without a date are skipped, and no match gives `undefined`. The filter
 * makes a new array, so the sort leaves the state's order alone.
 */
const inForce = (entries: readonly Entry[], today: string): Entry | undefined =>
  entries
    .filter(({ valid_from }) => valid_from && valid_from <= today)
    .sort((one, other) => other.valid_from.localeCompare(one.valid_from))[0];

/**
 * Holds no state of its own: each change hands a whole new list to the page. The last remaining
 * row can't be removed, so an index never ends up without a value.
 */
function IndexValues(props: { index: CnsIndex; entries: Entry[]; onChange(entries: Entry[]): void }) {
  const { index, entries, onChange } = props;
  const { t } = useTranslation();
  const today = useToday();
  // This is one of the objects in `entries`, not a copy, which is why the badge can find its row
  // with `===`.
  const current = inForce(entries, today);
  const testId = `cns-index-${index.nomenclature}`;
  // The count includes the row itself, so only a number above 1 is a duplicate, and both rows with
  // that day show the message. `false` means no error.
  const dateError = ({ valid_from }: Entry) =>
    valid_from
      ? entries.filter((other) => other.valid_from === valid_from).length > 1 &&
        t('cnsIndicesPage.errors.duplicateDate', 'Date en double.')
      : t('cnsIndicesPage.errors.date', 'Date manquante.');
  // The key is random because a stored row may already have today's date as its key. Adding twice
  // gives two rows of the same day, and both are marked as duplicates until one is changed.
  const add = () =>
    onChange([{ key: crypto.randomUUID(), valid_from: today, cns_index: index.cns_index }, ...entries]);
  return (
    <Section title={index.name}>
      {entries.map((entry, row) => (
        <Group key={entry.key} gap="sm" wrap="nowrap">
          <DateField
            means="nearest"
            w="9rem"
            aria-label={`${t('cnsIndicesPage.table.validFrom', 'Valable dès le')}, ${index.name}`}
            data-testid={`${testId}-date-${row}`}
            value={entry.valid_from || null}
            error={dateError(entry)}
            onChange={(day) => onChange(entries.with(row, { ...entry, valid_from: day ?? '' }))}
          />
          <DecimalField
            w="7rem"
            aria-label={`${t('cnsIndicesPage.table.cnsIndex', 'Indice')}, ${index.name}`}
            data-testid={`${testId}-value-${row}`}
            value={entry.cns_index}
            error={
              !(readDecimal(entry.cns_index) > 0) && t('cnsIndicesPage.errors.value', 'Valeur manquante.')
            }
            onChange={(cns_index) => onChange(entries.with(row, { ...entry, cns_index }))}
          />
          <ActionIcon
            aria-label={t('cnsIndicesPage.removeValue', 'Retirer cette valeur')}
            data-testid={`${testId}-remove-${row}`}
            disabled={entries.length === 1}
            onClick={() => onChange(entries.toSpliced(row, 1))}
          >
            <IconX size={16} />
          </ActionIcon>
          {entry === current && <Badge color="green">{t('cnsIndicesPage.inForce', 'En vigueur')}</Badge>}
        </Group>
      ))}
      {!current && (
        <Text c="var(--mantine-color-error)" role="alert">
          {t('cnsIndicesPage.errors.noCurrent', 'Aucune valeur n’est en vigueur aujourd’hui.')}
        </Text>
      )}
      <Group gap="sm">
        <Button
          variant="subtle"
          size="compact-sm"
          leftSection={<IconPlus size={14} />}
          data-testid={`${testId}-add`}
          onClick={add}
        >
          {t('cnsIndicesPage.addValue', 'Ajouter une valeur')}
        </Button>
        {index.changed_at && (
          <Text size="sm" c="dimmed">
            {t('cnsCodesPage.table.lastChanged', 'Modifié le')} {printedDay(index.changed_at)}
          </Text>
        )}
      </Group>
    </Section>
  );
}
