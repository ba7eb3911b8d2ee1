/*
 * Shows the preview of an opened package in two sections: where it comes from, and what applying
 * it would change. ImportSteps passes its overwriting switch as children, so the switch stands
 * beside the source while its state stays in ImportSteps. A change of that switch brings a new
 * preview and with it new numbers. useImportCounts is shared with ImportOutcome, so planned and
 * actual counts appear under the same columns.
 */
import { Text } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { formatSize } from '../ui/file-size.ts';
import { Section } from '../ui/pages/section.tsx';
import { CountsTable } from './counts-table.tsx';
import type { ImportPreview } from './import-steps.tsx';
import { Warnings } from './warnings.tsx';
import { timeInWords } from './words.ts';

/** Where the package comes from, and what it would change. */
export function ImportSummary({ preview, children }: { preview: ImportPreview; children: ReactNode }) {
  const { t } = useTranslation();
  // Lines about files and recognised patients appear only when their count is above 0. The doctor
  // is shown by name, else by code, else as "?".
  const { source, mergedPatients, categoryStats, warnings, filesToCopy, filesMissingInPackage } = preview;
  return (
    <>
      <Section title={t('dataExchange.received', 'Fichier reçu')}>
        <Text>
          {t('dataExchange.fromDoctor', '{{file}}, exporté par {{doctor}} le {{date}}', {
            file: preview.fileName,
            doctor: source.name ?? source.code ?? '?',
            date: timeInWords(preview.exportedAt),
          })}
        </Text>
        {children}
      </Section>
      <Section wide title={t('dataExchange.changes', 'Ce qui changerait')}>
        <CountsTable {...useImportCounts(categoryStats)} />
        {filesToCopy > 0 && (
          <Text>
            {t('dataExchange.filesCount', 'Fichiers joints : {{number}} ({{size}})', {
              number: filesToCopy,
              size: formatSize(preview.bytesToCopy),
            })}
          </Text>
        )}
        {filesMissingInPackage > 0 && (
          <Text c="dimmed">
            {t('dataExchange.filesAbsent', 'Documents dont le fichier n’est pas joint : {{number}}', {
              number: filesMissingInPackage,
            })}
          </Text>
        )}
        {mergedPatients.length > 0 && (
          <details>
            <summary>
              {t('dataExchange.merged', 'Patients reconnus parmi vos fiches : {{number}}', {
                number: mergedPatients.length,
              })}
            </summary>
            {mergedPatients.map(({ rid, name, matricule }) => (
              <Text key={rid}>{[name, matricule].filter(Boolean).join(', ')}</Text>
            ))}
          </details>
        )}
        <Warnings warnings={warnings} />
      </Section>
    </>
  );
}

export function useImportCounts(stats: ImportPreview['categoryStats']) {
  const { t } = useTranslation();
  // columns and counts are separate arrays, so their order must match. A category with 3 inserted,
  // 1 updated, 10 unchanged and 0 skipped gives the row 3, 1, 10, 0.
  return {
    columns: [
      t('dataExchange.inserted', 'Nouveaux'),
      t('dataExchange.updated', 'Modifiés'),
      t('dataExchange.unchanged', 'Inchangés'),
      t('dataExchange.skipped', 'Laissés de côté'),
    ],
    rows: stats.map(({ category, inserted, updated, unchanged, skipped }) => ({
      category,
      counts: [inserted, updated, unchanged, skipped],
    })),
  };
}
