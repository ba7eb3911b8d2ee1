import { Button, Group, ScrollArea, Text } from '@mantine/core';
import { IconFileText, IconScissors } from '@tabler/icons-react';
import { useQuery } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { readLabReport } from '#shared/labs/report.ts';
import { fetchFile } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { fileUrl, makeRequest } from '../../data/operations.ts';
import { type Recognized, textRecognizers } from '../../files/extension-points.ts';
import { CompactLabTable } from '../../files/lab-results/compact-lab-table.tsx';
import { RecognizedText } from '../../files/stored/recognized-text.tsx';
import {
  type DocumentView,
  firstView,
  type StoredDocument,
  viewsOf,
} from '../../files/stored/stored-document.ts';
import { StoredPreview } from '../../files/stored/stored-preview.tsx';
import { ViewBadges } from '../../files/stored/view-badges.tsx';
import { Slots } from '../../shell/extensions.tsx';
import { AbnormalValues } from '../board/task-pieces.tsx';
import { SplitDialog } from './split-dialog.tsx';
import type { SectionProps } from './task-panel.tsx';

/** The document of the task: what the laboratory marks in it, the way to read it, and for a pile of scans to split it. */
export function TaskDocumentSection({
  onPatientFound,
  ...section
}: SectionProps & { onPatientFound(patientId: number): void }) {
  const { task, change } = section;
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
  const [view, setView] = useState<DocumentView | null>(null);
  const [isSplitting, setIsSplitting] = useState(false);
  if (document.missing)
    return (
      <Text c="dimmed">
        {t('tasks.board.docGone', 'Le document « {{name}} » n’existe plus.', { name: document.name })}
      </Text>
    );

  async function takeText({ text, title, patientId }: Recognized) {
    const { fileId } = view!;
    if (text.trim())
      await makeRequest('set-file-content', { fileId, content: text }, task.doctorCode).catch(notifyError);
    if (title.trim() && !document.title) await change({ kind: 'title', title: title.trim() });
    if (patientId === null || task.patient) return;
    // The panel behind the preview offers him.
    onPatientFound(patientId);
    setView(null);
  }
  const values = viewsOf(stored).find(({ type }) => type === 'xml');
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
      {values ? (
        <LabValues
          fileId={values.fileId}
          doctorCode={task.doctorCode}
          isPartial={document.partial}
          fallback={<AbnormalValues summary={task.labSummary} />}
        />
      ) : (
        <AbnormalValues summary={task.labSummary} />
      )}
      {view && (
        <StoredPreview
          document={stored}
          view={view}
          onView={setView}
          patientId={task.patient?.id ?? null}
          onClose={() => setView(null)}
          actions={
            view.type === 'pdf' &&
            !document.hasOcrText && (
              <Slots point={textRecognizers} props={{ fileId: view.fileId, onRecognized: takeText }} />
            )
          }
        >
          {view.isText && <RecognizedText fileId={view.fileId} />}
        </StoredPreview>
      )}
      {isSplitting && <SplitDialog {...section} onClose={() => setIsSplitting(false)} />}
    </section>
  );
}

/** The values of a lab result. What can't be read or had leaves the few that the task knows. */
function LabValues({
  fileId,
  doctorCode,
  isPartial,
  fallback,
}: {
  fileId: number;
  doctorCode: string;
  isPartial: boolean;
  fallback: ReactNode;
}) {
  const { data: report } = useQuery({
    // Named like the operation, so that it is refetched when the laboratory sends a new version.
    queryKey: ['get-file', { fileId, content: 'lab-values' }, doctorCode],
    queryFn: async () => {
      const bytes = await (await fetchFile(fileUrl('read-file', { fileId }, doctorCode))).arrayBuffer();
      return readLabReport(new Uint8Array(bytes)) ?? null;
    },
  });
  if (!report) return fallback;
  return (
    <ScrollArea.Autosize mah="24rem" mt="xs">
      <CompactLabTable report={report} isPartial={isPartial} />
    </ScrollArea.Autosize>
  );
}
