import { Alert, Anchor, List, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { AnswerOf } from '../../data/operations.ts';
import { refusalText } from '../../data/refusals.ts';

/** What has become of the images of a run. */
export function ImageReport({ report }: { report: AnswerOf<'import-dbswin-folder'> }) {
  const { t } = useTranslation();
  const { id, matched, unmatched, skipped, here, failed } = report;
  return (
    <Alert
      color={failed.length ? 'yellow' : 'green'}
      title={t('dbswinImport.done', 'Images importées : {{count}}', { count: matched + unmatched })}
    >
      <Text>{t('dbswinImport.matched', 'Chez leur patient : {{count}}', { count: matched })}</Text>
      {unmatched > 0 && (
        <Text>
          {t(
            'dbswinImport.unmatched',
            'Sans patient : {{count}}. Elles attendent parmi les documents reçus.',
            {
              count: unmatched,
            },
          )}
        </Text>
      )}
      {skipped > 0 && (
        <Text>{t('dbswinImport.wereSkipped', 'Laissées de côté : {{count}}', { count: skipped })}</Text>
      )}
      {here.length > 0 && (
        <Text>
          {t('dbswinImport.here', 'Dont ces fichiers, dont l’image est déjà dans Vuzo : {{files}}', {
            files: here.join(', '),
          })}
        </Text>
      )}
      <FileList files={failed} />
      <Anchor component={Link} to={`/misc/import?run=${id}`} underline="always">
        {t('dbswinImport.details', 'Voir le rapport, ou annuler cet import')}
      </Anchor>
    </Alert>
  );
}

export const FileList = ({ files }: { files: readonly { file: string; reason: string }[] }) => (
  <List mah="14rem" style={{ overflowY: 'auto' }}>
    {files.map(({ file, reason }, index) => (
      <List.Item key={index}>{`${file} — ${refusalText(reason) ?? reason}`}</List.Item>
    ))}
  </List>
);
