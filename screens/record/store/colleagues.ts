import { replaceEqualDeep } from '@tanstack/react-query';
import { useMemo } from 'react';
import type { Origin } from '#shared/records/aggregate.ts';
import type { ChronicTreatmentList } from '#shared/records/chronic-lists.ts';
import {
  CHRONIC_TREATMENT_TYPE,
  type FixedDataRow,
  type FixedDataType,
  isSameFixedDataType,
} from '#shared/records/fixed-data.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { useRecordData } from './record.ts';

type Found = AnswerOf<'get-colleagues-fixed-data'>;

/** Whoever is slow is named first, and what he notes is added once he answers. Until then, what he had noted stays. */
export function useColleaguesFixedData(patientId: number) {
  const structuralSharing = (before: unknown, now: unknown) => withSilent(before as Found, now as Found);
  const inTime = useAnswer('get-colleagues-fixed-data', { patientId }, { structuralSharing });
  const isPartial = !!inTime.data?.failed.length;
  const whole = useAnswer(
    'get-colleagues-fixed-data',
    { patientId, waitsForAll: true },
    { enabled: isPartial, structuralSharing },
  );
  const data = useMemo(() => whole.data && withSilent(inTime.data, whole.data), [inTime.data, whole.data]);
  return isPartial && data ? { ...whole, data } : inTime;
}

/** Adds what was last known of each colleague who doesn't answer. Whoever refuses is left out. */
export function withSilent(before: Found | undefined, now: Found): Found {
  const isSilent = (code: string) =>
    now.failed.some((each) => each.doctorCode === code && each.code === 'server_unreachable');
  // With another number, the card may be another person's.
  const known = before?.matricule === now.matricule ? before.colleagues : [];
  const colleagues = [...now.colleagues, ...known.filter(({ doctorCode }) => isSilent(doctorCode))];
  colleagues.sort((one, other) => one.doctorName.localeCompare(other.doctorName));
  return replaceEqualDeep(before, { ...now, colleagues });
}

/** What one colleague holds for one fixed-data type. */
export interface ColleagueGroup extends Origin {
  matricule: string;
  /** `patientId` is the card in the colleague's database. */
  entries: { patientId: number; text: string }[];
  lists: ChronicTreatmentList[];
}

/** The colleagues who have something to add to a field. A text that is already on show isn't repeated. */
export function useColleagueGroups(patientId: number, typeId: number): ColleagueGroup[] {
  const own = useRecordData(patientId).data;
  const found = useColleaguesFixedData(patientId).data;
  return useMemo(() => {
    if (!own || !found?.matricule) return [];
    const { matricule } = found;
    const type = own.fixedDataTypes.find(({ id }) => id === typeId);
    const homeOfType = own.keptFixedDataTypeIds.includes(typeId) ? null : own.fixedDataHomeDoctorCode;
    const ownText = own.fixedData.find((row) => row.fixed_data_type_id === typeId)?.text;
    const shown = new Set(['', ownText?.trim()]);
    return found.colleagues.flatMap(({ doctorCode, doctorName, fixedData, chronicTreatmentLists }) => {
      // The texts at the patient's home are the ones in the fields.
      const rows = doctorCode === homeOfType ? [] : fixedData;
      const entries = rows.flatMap((row) => {
        const text = row.text?.trim() ?? '';
        if (!type || !isOfType(row, type) || shown.has(text)) return [];
        shown.add(text);
        return { patientId: row.patient_id, text };
      });
      const lists = typeId === CHRONIC_TREATMENT_TYPE ? chronicTreatmentLists : [];
      return entries.length + lists.length > 0 ? { doctorCode, doctorName, matricule, entries, lists } : [];
    });
  }, [own, found, typeId]);
}

const isOfType = (
  { fixed_data_type_id: id, fixed_data_type_name: name }: FixedDataRow,
  type: FixedDataType,
) => id !== null && isSameFixedDataType({ id, name }, type);
