/*
 * Shows each document of a task with its marked values, the buttons to read or split it, and the
 * lab table where there is one. `TaskDocumentSection` decides between one document and several,
 * and `TaskDocument` turns each into the `StoredDocument` that the view helpers and the preview
 * work with. Text recognized in the preview comes back through `takeText`, which stores it, may
 * name the task and may report a patient. `LabValues` loads the full values and shows the task's
 * own summary until it has them.
 */
import { Button, Group, ScrollArea, Stack, Text } from '@mantine/core';
import { IconFileText, IconScissors } from '@tabler/icons-react';
import { useQuery } from '@tanstack/react-query';
import { type ReactNode, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedLocalMoment } from '#shared/dates.ts';
import { readLabReport } from '#shared/labs/report.ts';
import type { TaskDocumentDetail } from '#shared/tasks/task.ts';
import { fetchFile } from '../../data/bridge.ts';
import { notifyError } from '../../data/notifications.ts';
import { fileUrl, makeRequest } from '../../data/operations.ts';
import { type Recognized, textRecognizers } from '../../files/extension-points.ts';
import { CompactLabTable } from '../../files/lab-results/compact-lab-table.tsx';
import { LabStatus } from '../../files/lab-results/lab-status.tsx';
import { RecognizedText } from '../../files/stored/recognized-text.tsx';
import {
  type DocumentView,
  displayTitle,
  firstView,
  type StoredDocument,
  viewsOf,
} from '../../files/stored/stored-document.ts';
import { StoredPreview } from '../../files/stored/stored-preview.tsx';
import { ViewBadges } from '../../files/stored/view-badges.tsx';
import { Slots } from '../../shell/extensions.tsx';
import { presentRecordOf } from '../../ui/edit/use-record-edit.ts';
import { AbnormalValues } from '../board/task-pieces.tsx';
import classes from './panel.module.css';
import { SplitDialog } from './split-dialog.tsx';
import type { SectionProps } from './task-panel.tsx';

/**
 * `onPatientFound` gets the patient whom text recognition names, and is only called while the task
 * has none.
 */
type Props = SectionProps & { onPatientFound(patientId: number): void };

/** What the task is about: a document, or all results of a laboratory's request, which come one by one. */
export function TaskDocumentSection(props: Props) {
  // `document` is asserted below, so this section may only be rendered for a task that has one.
  const { document, furtherDocuments, labSummary } = props.task;
  if (!furtherDocuments.length) return <TaskDocument {...props} document={document!} />;
  return (
    <Stack gap="md">
      <AbnormalValues summary={labSummary} />
      {[document!, ...furtherDocuments].map((each) => (
        <TaskDocument key={each.fileId} {...props} document={each} />
      ))}
    </Stack>
  );
}

/** What the laboratory marks in a document, the way to read it, and for a pile of scans to split it. */
function TaskDocument({ document, onPatientFound, ...section }: Props & { document: TaskDocumentDetail }) {
  // `section` holds the props that remain without `document` and `onPatientFound`, and goes on to
  // the split dialog as it is.
  const { task, change } = section;
  const { t } = useTranslation();
  // Compares identity, which works because the list above passes the very object of
  // `task.document` as its first entry. A copy made on the way would turn off the title and the
  // splitting.
  const isOwn = document === task.document;
  const isAlone = !task.furtherDocuments.length;
  // The helpers for stored files expect this form: titles as JSON text and the lab flag as a
  // number. Only an explicit `false` gives 0, so a document for which `hasLabData` isn't known
  // counts as having values.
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
  // `null` means that the preview is closed. Both states are declared before the return for a
  // missing document, since hooks must run in the same order on every render.
  const [view, setView] = useState<DocumentView | null>(null);
  const [isSplitting, setIsSplitting] = useState(false);
  // Nothing below can work without the file, so its name is all that is shown.
  if (document.missing)
    return (
      <Text c="dimmed">
        {t('tasks.board.docGone', 'Le document « {{name}} » n’existe plus.', { name: document.name })}
      </Text>
    );

  // Runs from the recognizers inside the open preview, so `view` is set at that moment. Its file
  // id is taken before the first `await`, and it is the id of the viewed file, which needn't be
  // that of the document.
  async function takeText({ text, title, patientId }: Recognized) {
    const { fileId } = view!;
    if (text.trim())
      // A text that somebody has stored meanwhile stays.
      await makeRequest(
        'set-file-content',
        { fileId, content: text, base: { content: null } },
        task.doctorCode,
      ).catch((error) => presentRecordOf(error) || notifyError(error));
    // Only the task's own document may name the task, and only while it has no title. A recognized
    // title that is blank is ignored too.
    if (isOwn && title.trim() && !document.title) await change({ kind: 'title', title: title.trim() });
    // With no patient found, or one already chosen, the preview stays open for reading.
    if (patientId === null || task.patient) return;
    // The panel behind the preview offers him.
    onPatientFound(patientId);
    // Closed last, and only when a patient was found, so that the panel can be seen.
    setView(null);
  }
  // The first view of type `xml` is the one that `LabValues` can read. Without it, only the
  // summary is shown.
  const values = viewsOf(stored).find(({ type }) => type === 'xml');
  // Splitting is for the task's own PDF, while the task is open and has no patient yet. A further
  // document never offers it, even if it is a PDF.
  const canSplit =
    isOwn && !task.patient && !task.doneAt && document.type === 'pdf' && task.source !== 'regibox';
  // With several documents the summary already stands once above the list, so here it becomes
  // `false`, which React renders as nothing.
  const summary = isAlone && <AbnormalValues summary={task.labSummary} />;
  const name = displayTitle(stored) || document.name;
  return (
    <section aria-label={isAlone ? undefined : name}>
      {!isAlone && (
        <Group gap="sm" mb="xs">
          <Text size="sm" fw={600}>
            {name}
          </Text>
          <Text size="sm" c="dimmed">
            {printedLocalMoment(document.receivedAt)}
          </Text>
          <LabStatus status={document.status} />
        </Group>
      )}
      {!isOwn && document.description && (
        <Text size="sm" mb="xs" className={classes.comment}>
          {document.description}
        </Text>
      )}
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
      {isOwn && task.scanFiledPages.length > 0 && (
        <Text size="sm" c="dimmed">
          {t('tasks.board.pagesDone', 'Pages déjà classées : {{p}}', { p: task.scanFiledPages.join(', ') })}
        </Text>
      )}
      {values ? (
        <LabValues
          fileId={values.fileId}
          doctorCode={task.doctorCode}
          isPartial={document.partial}
          fallback={summary}
        />
      ) : (
        summary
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
  /**
   * The id of the `xml` view, which may differ from the id of the document that is listed.
   */
  fileId: number;
  /**
   * Part of the address and of the query key, so results of different doctors are cached apart.
   */
  doctorCode: string;
  /**
   * Only passed on to the table; it has no influence on what is loaded.
   */
  isPartial: boolean;
  /**
   * Shown in three cases: while the file loads, when loading fails, and when it can't be read as a
   * report.
   */
  fallback: ReactNode;
}) {
  const { data: report } = useQuery({
    // Named like the operation, so that it is refetched when the laboratory sends a new version.
    queryKey: ['get-file', { fileId, content: 'lab-values' }, doctorCode],
    // The operation here is `read-file`, unlike the name in the key, so the two must not be
    // aligned without care for the refetching.
    queryFn: async () => {
      const bytes = await (await fetchFile(fileUrl('read-file', { fileId }, doctorCode))).arrayBuffer();
      // A query function may not return `undefined`, which would count as an error. `null` records
      // that the file was loaded but holds no readable report.
      return readLabReport(new Uint8Array(bytes)) ?? null;
    },
  });
  // `report` is `undefined` while loading or after a failure, and `null` for an unreadable file.
  // All of these end here.
  if (!report) return fallback;
  return (
    <ScrollArea.Autosize mah="24rem" mt="xs">
      <CompactLabTable report={report} isPartial={isPartial} />
    </ScrollArea.Autosize>
  );
}
