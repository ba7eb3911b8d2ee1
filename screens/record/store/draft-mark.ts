import { useEffect } from 'react';
import type { Text } from '../../data/text.ts';
import { type Draft, useOpenPatients } from '../../patients/open/open-patients.ts';

/** What is being written in a record, such as a visit. */
interface Written {
  subscribe(listener: () => void): () => void;
  /** The stored drafts were read. Until then, empty fields tell nothing. */
  readonly drafts: { isRead: boolean };
  readonly isWritten: boolean;
  /** It was typed in this window, or forgotten. Otherwise it may be another workstation's unfinished sentence. */
  readonly isToBeFinished: boolean;
}

/**
 * Marks the patient's tab from the first word of a draft until it is saved or printed, also while other pages are open.
 * Returns whether the tab is marked.
 */
export function useDraftMark(
  patientId: number,
  written: Written,
  key: string,
  label: Text,
  choices?: Pick<Draft, 'isAskedInRecord'>,
): () => boolean {
  const patients = useOpenPatients();
  const isAskedInRecord = choices?.isAskedInRecord;
  const isMarked = () => patients.tabOf(patientId)?.drafts[key] !== undefined;
  useEffect(() => {
    const update = () => {
      if (!written.isWritten) {
        if (written.drafts.isRead) patients.setDraft(patientId, key, null);
      } else if (written.isToBeFinished && !patients.tabOf(patientId)?.drafts[key])
        patients.setDraft(patientId, key, { label, value: true, isStored: true, isAskedInRecord });
    };
    // The record may have been read on the way to its page.
    update();
    return written.subscribe(update);
  }, [patients, patientId, written, key, label, isAskedInRecord]);
  return () => written.isWritten && isMarked();
}
