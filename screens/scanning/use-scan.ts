import { useMutation } from '@tanstack/react-query';
import { use, useEffect, useRef, useState } from 'react';
import { changesAfter } from '#shared/changes.ts';
import { localMoment } from '#shared/dates.ts';
import { makeRequest, upload, WindowDoctor } from '../data/operations.ts';
import { RequestKey } from '../data/request-key.ts';
import { discardPages } from './scanned-pages.ts';

/** Starts a scan at once; each further one adds its pages. Their files are removed when the component goes. */
export function useScan() {
  const doctor = use(WindowDoctor);
  const [pageIds, setPageIds] = useState<string[]>([]);
  const life = useRef({ isStarted: false, isOver: false, scanned: [] as string[] }).current;
  const scan = useMutation({
    mutationFn: () => makeRequest('scan-document', {}, doctor),
    onSuccess({ pageIds: added }) {
      if (life.isOver) return discardPages(added, doctor);
      life.scanned.push(...added);
      setPageIds((before) => [...before, ...added]);
    },
  });
  useEffect(() => {
    life.isOver = false;
    if (!life.isStarted) scan.mutate();
    life.isStarted = true;
    return () => {
      life.isOver = true;
      discardPages(life.scanned, doctor);
    };
  }, []);
  return { pageIds, setPageIds, scan };
}

export interface ScanForm {
  patientId: number | null;
  title: string;
  description: string;
  date: string | null;
  contentType: number | null;
  /** The recognised text. */
  content: string;
  markAsRead: boolean;
}

export const firstAttempt = (): ScanAttempts => ({
  key: new RequestKey(),
  startedAt: new Date(),
  pages: '',
  sent: [],
});

/** The attempts to store a scan. What the user corrects after a lost answer is an edit of what was stored. */
export interface ScanAttempts {
  key: RequestKey;
  startedAt: Date;
  pages: string;
  sent: object[];
}

/** Stores the pages as one PDF. A standalone scan is listed among the incoming documents, with or without a patient. */
export async function saveScannedPdf(
  pageIds: string[],
  form: ScanForm,
  isStandalone: boolean,
  attempts: ScanAttempts,
  doctor?: string,
) {
  const { patientId, date, contentType, content, markAsRead } = form;
  const { key, startedAt } = attempts;
  const pages = pageIds.join('\n');
  const pdf = await upload('build-scanned-pdf', {}, new Blob([pages]), { doctor });
  const details = {
    contentType,
    title: form.title.trim() || null,
    description: form.description.trim() || null,
    createdAt: date && date + localMoment(startedAt).slice(10),
  };
  const now = { ...details, patientId };
  // With other pages it is another document.
  if (attempts.pages !== pages) {
    key.drop();
    attempts.sent = [];
  }
  const earlier = attempts.sent;
  Object.assign(attempts, { pages, sent: [...earlier, now] });

  // A key counts for one operation, so a standalone scan has its own, whether a patient was chosen or not.
  const send = (key: string) =>
    isStandalone || patientId === null
      ? upload(
          'upload-standalone-scan',
          { ...details, patientId: patientId ?? undefined, createNotification: true, markAsRead },
          pdf,
          { doctor, key },
        )
      : upload(
          'upload-patient-file',
          { ...details, patientId, fileName: `scan-${startedAt.getTime()}.pdf` },
          pdf,
          { doctor, key },
        );
  const { id } = await key.create(now, send, async ({ id: fileId }) => {
    const { patientId: isMoved, ...changes } = changesAfter(earlier, now, now).changes;
    if (Object.keys(changes).length)
      await makeRequest('update-file', { fileId, ...changes, base: null }, doctor);
    if (isMoved !== undefined) await makeRequest('move-file', { fileId, patientId }, doctor);
  });
  // An upload's input travels in its address, which a long text would overflow.
  const isTextLost =
    content.trim() !== '' &&
    (await makeRequest('set-file-content', { fileId: id, content, base: null }, doctor).then(
      () => false,
      () => true,
    ));
  return { fileId: id, isTextLost };
}
