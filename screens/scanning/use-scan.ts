import { useMutation } from '@tanstack/react-query';
import { use, useEffect, useRef, useState } from 'react';
import { localMoment } from '#shared/dates.ts';
import { makeRequest, upload, WindowDoctor } from '../data/operations.ts';
import type { RequestKey } from '../data/request-key.ts';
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

/** Stores the pages as one PDF. A standalone scan is listed among the incoming documents, with or without a patient. */
export async function saveScannedPdf(
  pageIds: string[],
  form: ScanForm,
  isStandalone: boolean,
  /** The same for each attempt to store these pages. */
  { key, startedAt }: { key: RequestKey; startedAt: Date },
  doctor?: string,
) {
  const { patientId, date, contentType, content, markAsRead } = form;
  const pdf = await upload('build-scanned-pdf', {}, new Blob([pageIds.join('\n')]), { doctor });
  const options = {
    contentType,
    title: form.title.trim() || undefined,
    description: form.description.trim() || undefined,
    createdAt: date ? date + localMoment(startedAt).slice(10) : undefined,
    ...(isStandalone && { createNotification: true, markAsRead }),
  };
  const fileName = `scan-${startedAt.getTime()}.pdf`;
  const { id } = await key.create([pageIds, patientId, options], (key) =>
    patientId === null
      ? upload('upload-standalone-scan', options, pdf, { doctor, key })
      : upload('upload-patient-file', { ...options, patientId, fileName }, pdf, { doctor, key }),
  );
  // An upload's input travels in its address, which a long text would overflow.
  const isTextLost =
    content.trim() !== '' &&
    (await makeRequest('set-file-content', { fileId: id, content, base: null }, doctor).then(
      () => false,
      () => true,
    ));
  return { fileId: id, isTextLost };
}
