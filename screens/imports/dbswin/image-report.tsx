/*
 * Sums up a finished run: how many images came in, how many have a patient, and which files did
 * not make it. The list at the end joins failed files and those already imported, and a link leads
 * to the full report of the run. FileList is shared with the scan summary, which passes its
 * unreadable files in the same form.
 */
import { Alert, Anchor, List, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import type { AnswerOf } from '../../data/operations.ts';
import { refusalText } from '../../data/refusals.ts';

/** What has become of the images of a run. */
export function ImageReport({ report }: { report: AnswerOf<'import-dbswin-folder'> }) {
  const { t } = useTranslation();
  const isHere = t('imports.notes.alreadyHere', 'Image déjà importée');
  // The title counts matched and unmatched together, as both were imported: 30 and 5 give 35. Only
  // failed files turn the alert yellow; skipped ones and those in here do not. Failed files also
  // come first in the list, so they are the last to fall to its limit.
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
      <FileList files={[...failed, ...here.map((file) => ({ file, reason: isHere }))]} />
      <Anchor component={Link} to={`/misc/import?run=${id}`} underline="always">
        {t('dbswinImport.details', 'Voir le rapport, ou annuler cet import')}
      </Anchor>
    </Alert>
  );
}

/** A whole folder may be concerned. */
const MOST_SHOWN = 300;

/**
 * With 450 files it shows 300 and a final "…". A reason is first looked up as a refusal, and one
 * without a text there is printed as it stands, which lets callers pass a ready sentence. The
 * index is the key because the same file may occur twice.
 */
export const FileList = ({ files }: { files: readonly { file: string; reason: string }[] }) => (
  <List mah="14rem" style={{ overflowY: 'auto' }}>
    {files.slice(0, MOST_SHOWN).map(({ file, reason }, index) => (
      <List.Item key={index}>{`${file} — ${refusalText(reason) ?? reason}`}</List.Item>
    ))}
    {files.length > MOST_SHOWN && <List.Item>…</List.Item>}
  </List>
);
