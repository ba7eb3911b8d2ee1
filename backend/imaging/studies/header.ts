import type { DataSet } from 'dicom-parser';
import { isDay } from '#shared/dates.ts';
import type { Sought } from '../../patients/patients.ts';
import { textOf } from '../dicom/read.ts';

/** What a report says about its study. */
export interface StudyHeader {
  person: Sought;
  /** As it stands in the file, for a name that can't be split. */
  rawName: string;
  /** "YYYY-MM-DD" */
  takenOn: string | null;
  modality: string;
  description: string | null;
}

export function studyHeaderOf(dataSet: DataSet): StudyHeader {
  // Other scripts may follow the Latin one.
  const rawName = textOf(dataSet, 'x00100010')?.split('=')[0] ?? '';
  const [surname = '', name = ''] = rawName.split('^').map((part) => part.trim());
  return {
    person: { surname, name, birthDateIso: dicomDay(dataSet.string('x00100030')) },
    rawName,
    takenOn: dicomDay(dataSet.string('x00080020')),
    modality: dataSet.string('x00080060') ?? '',
    description: textOf(dataSet, 'x00081030'),
  };
}

/** "19850315" as "1985-03-15". Old devices write "1985.03.15". */
function dicomDay(text: string | undefined): string | null {
  const [, year, month, day] = /^(\d{4})\.?(\d\d)\.?(\d\d)$/.exec(text?.trim() ?? '') ?? [];
  const iso = `${year}-${month}-${day}`;
  return isDay(iso) ? iso : null;
}
