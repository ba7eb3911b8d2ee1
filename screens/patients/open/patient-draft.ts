import { useCallback } from 'react';
import type { Text } from '../../data/text.ts';
import { useOpenPatients, useOpenPatientsSlice } from './open-patients.ts';

/**
 * What is being typed in one form for one patient: `const [draft, setDraft] = usePatientDraft<Lines>(id, 'invoice', label)`.
 * It survives other tabs, a reload and a lost server. The value must be JSON. Set it to null once it is saved or
 * empty, since closing a tab with a draft asks first.
 */
export function usePatientDraft<Value>(
  patientId: number | null,
  key: string,
  label: Text,
): [draft: Value | undefined, setDraft: (value: Value | null) => void] {
  const patients = useOpenPatients();
  const draft = useOpenPatientsSlice(
    (open) => open.tabOf(patientId)?.drafts[key]?.value as Value | undefined,
  );
  const setDraft = useCallback(
    (value: Value | null) => {
      if (patientId !== null) patients.setDraft(patientId, key, value === null ? null : { label, value });
    },
    [patients, patientId, key, label],
  );
  return [draft, setDraft];
}
