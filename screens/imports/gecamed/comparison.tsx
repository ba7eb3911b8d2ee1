/*
 * Compares a folder of XML exports with the loaded database and lists, patient by patient, what
 * the files lack. The folder form hands over the folder, the direction is added from local state,
 * and the answer fills a table that is hidden again while a new comparison runs. The rows arrive
 * complete with the action, so the table gets a fixed result object whose refetch does nothing.
 */
import { Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { type AnswerOf, useAction } from '../../data/operations.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { WorkProgress } from '../../ui/pages/work-progress.tsx';
import { FolderForm } from './folder-form.tsx';

/**
 * Taken from the answer of the operation, so that a change to its result shows up here as a type
 * error.
 */
type Row = AnswerOf<'compare-gecamed-exports'>['results'][number];

/** What the loaded database has of each patient, and his XML file lacks. */
export function Comparison() {
  const { t } = useTranslation();
  // Which side is gone through: the XML files, or the patients of the database. It is read when
  // the comparison starts, so switching it leaves the results on the page as they are until the
  // next run.
  const [direction, setDirection] = useState<'xml-to-db' | 'db-to-xml'>('xml-to-db');
  const compare = useAction('compare-gecamed-exports');
  // Puts the missing types in one line, for example "memo (2), file (1)". The column uses it for
  // display and for its filter, so a search matches what the user reads.
  const typesOf = ({ missing }: Row) => missing.map(({ type, count }) => `${type} (${count})`).join(', ');
  return (
    <Stack flex={1} mih={0}>
      <FolderForm
        about={t(
          'gecamedTools.comparisonAbout',
          'Compare un dossier d’exports XML à la base de données chargée sur la page d’import, et montre ce qui manque dans les fichiers XML.',
        )}
        action={t('gecamedTools.compare', 'Comparer')}
        isRunning={compare.isPending}
        start={(folder) => compare.mutate({ folder, direction })}
        choices={
          <SegmentedControl
            aria-label={t('gecamedTools.direction', 'Ce qui est parcouru')}
            value={direction}
            onChange={(value) => setDirection(value as typeof direction)}
            data={[
              { value: 'xml-to-db', label: t('gecamedTools.byFile', 'Chaque fichier XML') },
              { value: 'db-to-xml', label: t('gecamedTools.byPatient', 'Chaque patient de la base') },
            ]}
          />
        }
      />
      {compare.isPending && <WorkProgress work="gecamed-comparison" />}
      {compare.data && !compare.isPending && (
        <>
          <Text c="dimmed">
            {t('gecamedTools.compared', '{{patients}} patients comparés, {{files}} fichiers XML', {
              patients: compare.data.patients,
              files: compare.data.files,
            })}
          </Text>
          <DataTable<Row>
            label={t('gecamedTools.comparison', 'Comparer les exports')}
            rows={{ data: compare.data.results, error: null, isFetching: false, refetch() {} }}
            keyOf={({ id }) => id}
            empty={<Empty>{t('gecamedTools.nothingMissing', 'Rien ne manque dans les fichiers XML.')}</Empty>}
            columns={[
              {
                title: t('gecamedTools.name', 'Nom'),
                value: ({ name }) => name,
                filterBy: ({ name }) => name,
              },
              { title: t('gecamedTools.matricule', 'Matricule'), value: ({ matricule }) => matricule },
              {
                title: t('gecamedTools.xmlFile', 'Fichier XML'),
                // A patient may have no XML file at all; the cell then says so instead of staying
                // blank.
                value: ({ xmlFile }) => xmlFile ?? t('gecamedTools.noFile', 'Aucun'),
              },
              {
                title: t('gecamedTools.missingTypes', 'Manque dans le fichier'),
                value: typesOf,
                filterBy: typesOf,
                width: '24rem',
              },
              {
                title: t('gecamedTools.latest', 'Dernière date'),
                // The last date across the missing types: 2019-05-02 and 2021-03-05 of one type
                // and 2020-01-10 of another give 2021-03-05. The sort compares strings, so it
                // relies on dates written year first. It works on the new array from flatMap and
                // leaves the answer untouched; without dates the value is undefined.
                value: ({ missing }) =>
                  missing
                    .flatMap(({ dates }) => dates)
                    .sort()
                    .at(-1),
                // Must pick the same date as the value above; only the way it is written differs.
                show: ({ missing }) =>
                  printedDay(
                    missing
                      .flatMap(({ dates }) => dates)
                      .sort()
                      .at(-1),
                  ),
              },
            ]}
          />
        </>
      )}
    </Stack>
  );
}
