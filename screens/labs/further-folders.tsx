/*
 * Shows the view's rows in an editable table and stores the whole list again on each change. An
 * edit first goes into a local draft, which covers the view's rows until its save settles, and a
 * settled save also calls reload.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isReplacedByAuto } from '#shared/labs/folders.ts';
import { useAction } from '../data/operations.ts';
import { Section } from '../ui/pages/section.tsx';
import type { CollectionProps } from './collection.ts';
import { FolderTable } from './folder-table.tsx';

type Row = CollectionProps['view']['rows'][number];

/** Folders outside the main one, each for one doctor. Every change is stored at once. */
export function FurtherFolders({ view, readOnly, reload }: CollectionProps) {
  const { t } = useTranslation();
  const [draft, setDraft] = useState<Row[] | null>(null);
  const rows = draft ?? view.rows;
  // Each save carries all rows, so a late older one would undo a newer one; the shared scope makes
  // them run in turn.
  const save = useAction('set-regibox-collection', {
    scope: { id: 'regibox-rows' },
    onSettled: () => reload(),
  });
  const store = (next: Row[]) => {
    setDraft(next);
    // The draft goes only if it is still the list this save sent. With edits A and then B, A
    // settling finds B shown and leaves it.
    save.mutate({ rows: next }, { onSettled: () => setDraft((shown) => (shown === next ? null : shown)) });
  };
  if (readOnly && !rows.length) return null;
  return (
    <Section title={t('regiboxPage.otherFolders', 'Autres dossiers')} wide={rows.length > 0 && 'full'}>
      <FolderTable
        rows={rows}
        codes={view.doctors.map(({ code }) => code)}
        types={{
          auto: t('regiboxPage.typeAuto', 'Tout'),
          lab: t('regiboxPage.typeLab', 'Analyses'),
          img: t('regiboxPage.typeImg', 'Imagerie'),
        }}
        readOnly={readOnly}
        isReplaced={(row) => isReplacedByAuto(row, rows)}
        onChange={store}
      />
    </Section>
  );
}
