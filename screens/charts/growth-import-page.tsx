/*
 * Settings page that shows the growth percentile tables and updates them from XLSX files, one
 * dataset for each chart and sex. A chosen file is parsed in the browser and previewed, and its
 * rows go out only when the user saves. Two mutations carry this flow: `read` holds the preview or
 * the error, and `save` sends the merged rows and then resets `read`, which brings back the stored
 * table.
 */
import { Anchor, Button, FileInput, Group, Stack, Table, Text } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import type { TFunction } from 'i18next';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  datasetKeyOf,
  type GrowthPercentileRow,
  growthCharts,
  mergePercentiles,
  percentileKeys,
  readPercentileSheet,
} from '#shared/charts/growth.ts';
import { formatNumber } from '../data/numbers.ts';
import { useAction, useAnswer } from '../data/operations.ts';
import { ExplainedError, errorText } from '../data/refusals.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { chartLabel } from './blocks/labels.ts';

export function GrowthPercentilesPage() {
  const { t } = useTranslation();
  const tables = useAnswer('get-growth-percentiles', {});
  // The stored answer must have an entry for each pair of chart and sex, even one without rows,
  // because the lookup below reads `.rows` without a check.
  const sexes = [
    ['boys', t('growthPercentiles.boys', 'Garçons')],
    ['girls', t('growthPercentiles.girls', 'Filles')],
  ] as const;
  return (
    <SettingsPage>
      <Text mb="md">
        {t(
          'growthPercentiles.how',
          'Vuzo ne fournit pas de tables. Importez celles que vous suivez : une feuille avec une colonne « Month » (ou « Day ») et les colonnes P3, P25, P50, P75 et P97.',
        )}{' '}
        <Anchor
          href="https://www.who.int/tools/child-growth-standards/standards"
          target="_blank"
          rel="noreferrer"
          underline="always"
        >
          {t('growthPercentiles.who', 'Tables de l’OMS')}
        </Anchor>
      </Text>
      <Answered by={tables}>
        {(stored) =>
          Object.entries(growthCharts).map(([key, { type }]) => (
            <Section key={key} wide title={chartLabel(key)}>
              {sexes.map(([sex, label]) => (
                <Dataset
                  key={sex}
                  label={label}
                  type={datasetKeyOf(type, sex)}
                  stored={stored[datasetKeyOf(type, sex)]!.rows}
                />
              ))}
            </Section>
          ))
        }
      </Answered>
    </SettingsPage>
  );
}

/**
 * Each dataset has its own mutations and state, so a file being read or refused for one sex leaves
 * the other usable.
 */
function Dataset({ label, type, stored }: { label: string; type: string; stored: GrowthPercentileRow[] }) {
  const { t } = useTranslation();
  // Concerns the stored table only; a preview is shown either way, and the button is disabled
  // meanwhile. The choice outlasts the preview, so a table that was open before is open again
  // after a cancel.
  const [isShown, setIsShown] = useState(false);
  // Nothing is saved here. The mutation wraps the parsing to get its pending state, its error and
  // the chosen file, as `variables`, from one place, and `reset` clears them together.
  const read = useMutation({ mutationFn: (file: File) => readFile(file, t) });
  // The reset removes the preview and empties the file input. It is tied to success, so a failed
  // save leaves the preview in place for another try.
  const save = useAction('set-growth-percentiles', {
    done: t('growthPercentiles.saved', 'Les percentiles sont à jour.'),
    onSuccess: read.reset,
  });
  const count = (rows: unknown[]) => t('growthPercentiles.rowsCount', '{{n}} lignes', { n: rows.length });
  // Rows just read take precedence over stored ones. An empty array is not null, so it would still
  // win here, and the save button is disabled for it.
  const rows = read.data ?? (isShown ? stored : null);
  // The input shows a file name only once its rows have been read; after a failure it is empty and
  // shows the error. Clearing it resets the preview just as the cancel button does. Months serve
  // as row keys, so each may occur only once in a table. A null percentile appears as a dash,
  // which keeps it apart from a real zero.
  return (
    <Stack gap="xs" data-dataset={type}>
      <FileInput
        label={`${label} • ${count(stored)}`}
        accept=".xlsx"
        placeholder={t('growthPercentiles.selectFile', 'Choisir un fichier XLSX')}
        disabled={read.isPending || save.isPending}
        value={read.data ? read.variables : null}
        error={read.error && errorText(read.error)}
        onChange={(file) => (file ? read.mutate(file) : read.reset())}
        inputContainer={(input) => (
          <Group wrap="nowrap" gap="xs" grow preventGrowOverflow={false}>
            {input}
            <Button
              variant="default"
              flex="none"
              disabled={!stored.length || !!read.data}
              onClick={() => setIsShown(!isShown)}
            >
              {isShown
                ? t('growthPercentiles.hide', 'Masquer')
                : t('growthPercentiles.view', 'Voir la table')}
            </Button>
          </Group>
        )}
      />
      {rows && (
        <Table.ScrollContainer minWidth={0} h={240} type="native" tabIndex={0}>
          <Table stickyHeader ta="right">
            <Table.Thead>
              <Table.Tr>
                <Table.Th ta="right">{t('growthPercentiles.month', 'Mois')}</Table.Th>
                {percentileKeys.map((key) => (
                  <Table.Th key={key} ta="right">
                    {key.toUpperCase()}
                  </Table.Th>
                ))}
              </Table.Tr>
            </Table.Thead>
            <Table.Tbody>
              {rows.map((row) => (
                <Table.Tr key={row.month}>
                  <Table.Td>{row.month}</Table.Td>
                  {percentileKeys.map((key) => (
                    <Table.Td key={key}>{row[key] === null ? '–' : formatNumber(row[key], 1, 1)}</Table.Td>
                  ))}
                </Table.Tr>
              ))}
            </Table.Tbody>
          </Table>
        </Table.ScrollContainer>
      )}
      {read.data && (
        <Group gap="xs">
          <Button
            disabled={!read.data.length}
            loading={save.isPending}
            onClick={() => save.mutate({ type, rows: mergePercentiles(stored, read.data) })}
          >
            {t('growthPercentiles.save', 'Enregistrer')}
          </Button>
          <Button variant="default" disabled={save.isPending} onClick={read.reset}>
            {t('ui.cancel', 'Annuler')}
          </Button>
          <Text c="dimmed">{count(read.data)}</Text>
        </Group>
      )}
    </Stack>
  );
}

/**
 * Resolves to the rows or throws an ExplainedError with a translated text, which the mutation
 * keeps and the file input displays.
 */
async function readFile(file: File, t: TFunction): Promise<GrowthPercentileRow[]> {
  // The parser is loaded when a file is chosen, so that merely opening the page does not fetch it.
  const { readSheet } = await import('read-excel-file/universal');
  // Whatever goes wrong while opening the workbook ends in this one message; the original error is
  // not kept.
  const sheet = await readSheet(file).catch(() => {
    throw new ExplainedError(
      t('growthPercentiles.errors.sheetRead', 'Ce fichier n’est pas un classeur XLSX lisible.'),
    );
  });
  const rows = readPercentileSheet(sheet);
  // An array means success. Anything else is an object whose `problem` names one of the messages
  // below.
  if (Array.isArray(rows)) return rows;
  // All three texts are built before one is picked. Spreading the result supplies `{{column}}` for
  // a missing column; for the other problems that text is simply not used.
  const messages = {
    missingColumn: t('growthPercentiles.errors.missingColumn', 'La colonne « {{column}} » manque.', {
      ...rows,
    }),
    noData: t('growthPercentiles.errors.noData', 'Le fichier ne contient aucune ligne de données.'),
    noAgeValues: t('growthPercentiles.errors.noAgeValues', 'Aucun âge n’a été trouvé dans le fichier.'),
  };
  throw new ExplainedError(messages[rows.problem]);
}
