/*
 * Opens one incoming document with its views, its actions and the form that files it. The outer
 * component reads the notice, then the file it names, and hands both to the inner one once they
 * are there. The inner component owns the edits through useFileNote and shares them between the
 * recognised text and the form at the foot, so one save covers both. A document that can't be
 * loaded closes the preview, while one that disappears after loading closes it only if nothing was
 * changed.
 */
import { Text } from '@mantine/core';
import { IconArrowRight, IconUserPlus } from '@tabler/icons-react';
import { useEffect, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { joined, patientNameOf } from '#shared/documents/people.ts';
import { notifyError, notifyWarning } from '../../data/notifications.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { type Recognized, textRecognizers } from '../extension-points.ts';
import { PreviewButton } from '../preview/preview-frame.tsx';
import { RecognizedText } from '../stored/recognized-text.tsx';
import { type DocumentView, firstView } from '../stored/stored-document.ts';
import { StoredPreview } from '../stored/stored-preview.tsx';
import { useImportance } from './cells.tsx';
import { FileNotePanel } from './file-note-panel.tsx';
import { documentOf, identityFileOf, type Notice } from './notice.ts';
import { useFileNote } from './use-file-note.ts';
import type { Filing } from './use-filing.ts';

interface Props {
  noticeId: number;
  startView?: DocumentView;
  filing: Filing;
  onClose(): void;
}

/** An incoming document, with the fields that file it. It stays open when its row leaves the list. */
export function IncomingDocumentPreview({ noticeId, ...props }: Props) {
  const rows = useAnswer('get-notification-rows', { ids: [noticeId] });
  const [notice, setNotice] = useState<Notice>();
  const current = rows.data?.at(-1);
  // Keeps the last notice that was read, because the answer turns empty when the document is
  // replaced or deleted. Setting state while rendering makes React render again at once; the
  // comparison is what ends that loop.
  if (current && current !== notice) setNotice(current);
  // Waits for the notice, which carries the file's id. The 0 merely fills the field while the
  // query is disabled.
  const file = useAnswer('get-file', { fileId: notice?.file_id ?? 0 }, { enabled: notice !== undefined });
  // An error counts only when there is nothing to show. If a later read fails, the preview stays
  // open with the data it has.
  const error = (!rows.data && rows.error) || (!file.data && file.error);
  // True only after an empty answer: while the rows are loading, the length is undefined and not
  // 0.
  const isGone = rows.data?.length === 0;
  // A notice that is gone closes the preview here only if its file was never read. Otherwise
  // LoadedPreview decides, since it knows whether something was typed.
  useEffect(() => {
    if (error) notifyError(error);
    if (error || (isGone && !file.data)) props.onClose();
  }, [error, isGone]);
  return notice && file.data && <LoadedPreview {...props} {...{ notice, isGone }} file={file.data} />;
}

type LoadedProps = Omit<Props, 'noticeId'> & { notice: Notice; file: AnswerOf<'get-file'>; isGone: boolean };

function LoadedPreview({ notice, file, isGone, startView, filing, onClose }: LoadedProps) {
  const { t } = useTranslation();
  const note = useFileNote(notice, file);
  // A new version of a result has a new notice, which stays unread. What was typed can still be saved.
  useEffect(() => {
    if (!isGone) return;
    notifyWarning(
      t(
        'notificationsPage.replaced',
        'Ce document vient d’être remplacé par une nouvelle version, ou supprimé.',
      ),
    );
    // Unsaved edits keep the preview open after the warning.
    if (!note.isChanged) onClose();
  }, [isGone]);
  const stored = documentOf(notice);
  // Text that was recognised here but not saved yet counts as well, so the document is treated as
  // having text before the save.
  const document = { ...stored, hasOcrText: stored.hasOcrText || note.values.ocr !== undefined };
  const [view, setView] = useState(startView ?? firstView(document));
  // An edited text takes precedence over the stored one. If it was emptied down to blanks, the
  // document counts as having no text, and recognition is offered again for a PDF.
  const hasText = note.values.ocr ? note.values.ocr.content.trim() !== '' : stored.hasOcrText;
  // Takes over the result of a recognition as unsaved edits. The text replaces what was there, but
  // title, note and patient are filled only where they are empty: a title "Radio" stays, whatever
  // title was recognised.
  const propose = ({ text, title, conclusion, patientId }: Recognized) => {
    const { values } = note;
    // A second recognition keeps the begun of the first, because the save passes it on as the text
    // the edit started from.
    note.change({
      ocr: { fileId: view.fileId, content: text, begun: values.ocr?.begun ?? { content: null } },
      title: values.title || title.trim(),
      description: values.description || (conclusion ?? ''),
      patientId: values.patientId ?? patientId,
    });
    // Turns to the text view, so that the result is on screen and can be corrected before it is
    // saved.
    setView({ ...view, badge: 'OCR', isText: true });
  };
  const importance = useImportance(notice);
  /** Each new card begins the fields anew: a name that was typed to find its patient has served. */
  const [newCards, setNewCards] = useState(0);
  const { patient_id: patientId } = notice;
  return (
    <StoredPreview
      {...{ document, view, patientId, onClose }}
      onView={setView}
      subtitle={
        <Text c="dimmed">
          {patientId === null
            ? t('notificationsPage.noPatient', 'Sans patient')
            : joined(' · ', patientNameOf(notice), notice.patient_phone, notice.patient_email)}
        </Text>
      }
      actions={
        <>
          {view.type === 'pdf' && !hasText && (
            <Slots point={textRecognizers} props={{ fileId: view.fileId, onRecognized: propose }} />
          )}
          <PreviewButton {...importance} />
          {patientId !== null && <PreviewButton icon={IconArrowRight} {...filing.linkTo(patientId)} />}
          {identityFileOf(notice) && (
            <PreviewButton
              icon={IconUserPlus}
              label={t('notificationsPage.addPatient', 'Créer le patient')}
              onClick={() => {
                // The count is the key of the form at the foot, so raising it mounts the form
                // anew. The edits survive, because they live in note, outside the form.
                setNewCards(newCards + 1);
                filing.createPatient(notice);
              }}
            />
          )}
        </>
      }
      footer={<FileNotePanel key={newCards} note={note} notice={notice} />}
    >
      {view.isText && (
        <RecognizedText
          fileId={view.fileId}
          typed={note.values.ocr?.content}
          onChange={(content, stored) =>
            note.change({
              ocr: { fileId: view.fileId, content, begun: note.values.ocr?.begun ?? stored },
            })
          }
        />
      )}
    </StoredPreview>
  );
}
