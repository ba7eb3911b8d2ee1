/*
 * Shows the answer of a finished apply-import: counts for each category, copied files, failures,
 * warnings, people left out, and the paths of the backups. It only renders; ImportSteps passes in
 * the answer that its apply action holds and shows this above the form for the next file. The
 * table, the warnings and the list of people are the same pieces that the preview uses, so both
 * read alike.
 */
import { Alert, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { AnswerOf } from '../data/operations.ts';
import { Section } from '../ui/pages/section.tsx';
import { CountsTable } from './counts-table.tsx';
import { useImportCounts } from './import-summary.tsx';
import { LeftPeople } from './unsure-people.tsx';
import { Warnings } from './warnings.tsx';

/** What an import has changed, and where the copies from before are. */
export function ImportOutcome({ outcome }: { outcome: AnswerOf<'apply-import'> }) {
  const { t } = useTranslation();
  // Zero failures and empty lists render nothing, so a red alert means that something was in fact
  // not written. The count of copied files is shown even when it is 0. A backup without a
  // doctorName is labelled with its doctorCode, which is also its key.
  const { stats, filesCopied, filesFailed, leftPeople, colleaguesFailed } = outcome;
  return (
    <Section wide title={t('dataExchange.result', 'Import terminé')}>
      <CountsTable {...useImportCounts(stats)} />
      <Text>{t('dataExchange.filesCopied', 'Fichiers copiés : {{number}}', { number: filesCopied })}</Text>
      {filesFailed > 0 && (
        <Alert color="red">
          {t('dataExchange.filesFailed', 'Fichiers qui n’ont pas pu être copiés : {{number}}', {
            number: filesFailed,
          })}
        </Alert>
      )}
      {colleaguesFailed.length > 0 && (
        <Alert color="red">
          {t(
            'dataExchange.colleaguesFailed',
            'Les données fixes chez {{names}} n’ont pas pu être écrites. Importez le même fichier encore une fois pour les compléter.',
            { names: colleaguesFailed.join(', ') },
          )}
        </Alert>
      )}
      <Warnings warnings={outcome.warnings} />
      {leftPeople.length > 0 && <LeftPeople people={leftPeople} />}
      <Text c="dimmed" style={{ overflowWrap: 'anywhere' }}>
        {t('dataExchange.backupPath', 'Copie de vos données d’avant l’import : {{path}}', {
          path: outcome.backupPath,
        })}
      </Text>
      {outcome.colleagueBackups.map(({ doctorCode, doctorName, path }) => (
        <Text key={doctorCode} c="dimmed" style={{ overflowWrap: 'anywhere' }}>
          {t('dataExchange.colleagueBackup', 'Copie des données de {{name}} : {{path}}', {
            name: doctorName ?? doctorCode,
            path,
          })}
        </Text>
      ))}
    </Section>
  );
}
