import { useEffect } from 'react';
import { text } from '../../data/text.ts';
import { useOpenPatients } from '../../patients/open/open-patients.ts';
import { useRecordStore } from './record.ts';
import { hasText } from './visit.ts';

const KEY = 'visit';
const mark = { label: text('recordBlocks.consultationData', 'Consultation'), value: true, isStored: true };

/**
 * Marks the patient's tab from the first word of a visit until it is saved, also while other pages are open. Returns
 * whether it is marked: drafts that were only read may be another workstation's.
 */
export function useVisitMark(patientId: number): () => boolean {
  const { visit } = useRecordStore(patientId);
  const patients = useOpenPatients();
  const isMarked = () => patients.tabOf(patientId)?.drafts[KEY] !== undefined;
  useEffect(
    () =>
      visit.subscribe(() => {
        if (!hasText(visit.state.texts)) patients.setDraft(patientId, KEY, null);
        else if (visit.isEdited && !patients.tabOf(patientId)?.drafts[KEY])
          patients.setDraft(patientId, KEY, mark);
      }),
    [patients, patientId, visit],
  );
  return isMarked;
}
