/*
 * Shows the watched image folders of this computer in an editable table and starts a collection on
 * request. An edit is displayed at once from a local draft, saved as the complete list of rows,
 * and replaced by the stored rows once the save has settled.
 */
import { Button, Group, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { FolderTable } from '../labs/folder-table.tsx';
import { CollectionRound } from '../labs/last-round.tsx';
import { Section } from '../ui/pages/section.tsx';
import { Answered } from '../ui/pages/states.tsx';

type View = AnswerOf<'get-imaging-folders'>;

/** The folders into which the dental imaging programs of this computer write. */
export function ImagingFolders() {
  const folders = useAnswer('get-imaging-folders', {});
  return <Answered by={folders}>{(view) => <Folders view={view} reload={folders.refetch} />}</Answered>;
}

function Folders({ view, reload }: { view: View; reload(): unknown }) {
  const { t } = useTranslation();
  // Null means no edit is under way, and the rows then come from the saved view.
  const [draft, setDraft] = useState<View['rows'] | null>(null);
  const save = useAction('set-imaging-folders', {
    scope: { id: 'imaging-folders' },
    // Hands back what the refetch returns, so that a caller awaiting this callback also waits for
    // the fresh rows.
    onSettled: () => reload(),
  });
  const collect = useAction('collect-images-now');
  // Clears the draft only if it is still the one this save sent. If edit B follows edit A quickly,
  // the end of A leaves B on screen. The draft goes after a failed save too, which brings back the
  // stored rows.
  const store = (next: View['rows']) => {
    setDraft(next);
    save.mutate({ rows: next }, { onSettled: () => setDraft((shown) => (shown === next ? null : shown)) });
  };
  const rows = draft ?? view.rows;
  return (
    <Section
      title={t('imaging.folders', 'Dossiers surveillés sur ce poste')}
      wide={rows.length > 0 && 'full'}
    >
      <Text c="dimmed">
        {t(
          'externalScanPage.hint',
          'Chaque minute, les nouvelles images de ces dossiers rejoignent la fiche de leur patient.',
        )}
      </Text>
      <FolderTable
        rows={rows}
        codes={view.doctors}
        types={{ dbswin: 'DBSWIN (radios)', sidexis: 'Sidexis (panoramiques)' }}
        onChange={store}
      />
      {view.last && <CollectionRound round={view.last} />}
      {rows.length > 0 && (
        <Group>
          <Button variant="default" loading={collect.isPending} onClick={() => collect.mutate({})}>
            {t('imaging.collectNow', 'Récupérer maintenant')}
          </Button>
        </Group>
      )}
    </Section>
  );
}
