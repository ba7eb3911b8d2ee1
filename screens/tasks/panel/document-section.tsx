import { Button, Group, Text } from '@mantine/core';
import { IconFileText, IconScissors } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { firstView, type StoredDocument, type viewsOf } from '../../files/stored/stored-document.ts';
import { StoredPreview } from '../../files/stored/stored-preview.tsx';
import { ViewBadges } from '../../files/stored/view-badges.tsx';
import { AbnormalValues } from '../board/task-pieces.tsx';
import { SplitDialog } from './split-dialog.tsx';
import type { SectionProps } from './task-panel.tsx';

/** The document of the task: what the laboratory marks in it, the way to read it, and for a pile of scans to split it. */
export function TaskDocumentSection(section: SectionProps) {
  const { task } = section;
  const { t } = useTranslation();
  const document = task.document!;
  const stored: StoredDocument = {
    id: document.fileId,
    name: document.name,
    title: document.title,
    type: document.type,
    regibox_titles: JSON.stringify(document.labTitles),
    regibox_has_lab_data: document.hasLabData === false ? 0 : 1,
    child_file_id: document.childFileId,
    child_file_type: document.childType,
    hasOcrText: document.hasOcrText,
  };
  const [view, setView] = useState<ReturnType<typeof viewsOf>[number] | null>(null);
  const [isSplitting, setIsSplitting] = useState(false);
  if (document.missing)
    return (
      <Text c="dimmed">
        {t('tasks.board.docGone', 'Le document « {{name}} » n’existe plus.', { name: document.name })}
      </Text>
    );
  const canSplit = !task.patient && !task.doneAt && document.type === 'pdf' && task.source !== 'regibox';
  return (
    <section>
      <Group gap="sm">
        <Button
          variant="default"
          leftSection={<IconFileText size={16} />}
          onClick={() => setView(firstView(stored))}
        >
          {t('tasks.board.openDocument', 'Lire le document')}
        </Button>
        <ViewBadges document={stored} onOpen={setView} />
        {canSplit && (
          <Button
            variant="subtle"
            leftSection={<IconScissors size={16} />}
            onClick={() => setIsSplitting(true)}
          >
            {t('tasks.board.split', 'Répartir les pages')}
          </Button>
        )}
      </Group>
      {task.scanFiledPages.length > 0 && (
        <Text size="sm" c="dimmed">
          {t('tasks.board.pagesDone', 'Pages déjà classées : {{p}}', { p: task.scanFiledPages.join(', ') })}
        </Text>
      )}
      <AbnormalValues summary={task.labSummary} />
      {view && (
        <StoredPreview
          document={stored}
          view={view}
          onView={setView}
          patientId={task.patient?.id ?? null}
          onClose={() => setView(null)}
        />
      )}
      {isSplitting && <SplitDialog {...section} onClose={() => setIsSplitting(false)} />}
    </section>
  );
}
