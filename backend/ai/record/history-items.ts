/*
 * Turns a patient's consultations, medications, texts and files into dated items for a model's
 * answer. listUnreadItems settles each item's section and date at once but leaves its content to a
 * `read` function, so a caller can filter and sort by date and stop before the costly file and lab
 * work. A `read` gives null when nothing worth showing is left, and for a file it may also move
 * the item to another section. The list comes out grouped by source, not sorted by time.
 */
import { labReportText } from '#shared/labs/plain-text.ts';
import { labTitles } from '#shared/labs/titles.ts';
import {
  groupMedications,
  type MedicationsListRow,
  withLineBreaks,
} from '#shared/prescriptions/prescription.ts';
import type { PatientAggregateHistory, PatientFile } from '#shared/records/aggregate.ts';
import { type ConsultationDataType, parseConsultationData } from '#shared/records/consultations.ts';
import { measures, parseMeasurements } from '#shared/records/measures.ts';
import type { DoctorData } from '../../core/database.ts';
import { getFileData } from '../../files/files.ts';
import { storedLabReport } from '../../labs/labs.ts';

/** The parts of the history that a model reads, in the order in which an answer lists them. */
export const recordSections = [
  'consultations',
  'lab_results',
  'prescribed_medicines',
  'texts',
  'documents',
] as const;
export type RecordSection = (typeof recordSections)[number];

export interface RecordItem {
  /**
   * Compared as plain text when items are sorted and cut to a period, so each date needs the same
   * year-first form with a space before the time.
   */
  section: RecordSection;
  /** Local time, or an empty text. */
  date: string;
  content: Record<string, unknown>;
}

/** An item that is only worked out if it fits into the answer. */
export interface UnreadItem {
  /**
   * Provisional: what `read` returns may replace it. Items older than the period are counted under
   * this one, as they are never read.
   */
  section: RecordSection;
  date: string;
  /**
   * Null, or a result without `content`, makes the caller skip the item.
   */
  read(): Partial<RecordItem> | null | Promise<Partial<RecordItem> | null>;
}

const LONGEST_TEXT = 6000;
const LONGEST_LAB_RESULT = 10_000;
const LONGEST_LINE = 500;
const LONGEST_TITLE = 300;

/**
 * A text of exactly 6000 characters stays whole; one of 6001 keeps its first 6000 and gains the
 * ellipsis.
 */
export const cut = (text: string, longest = LONGEST_TEXT): string =>
  text.length > longest ? `${text.slice(0, longest)}…` : text;

/**
 * Serves both as the list of members to load and, through the Pick below, as the members
 * listUnreadItems may use, so a new source has to be added here first.
 */
export const historyMembers = [
  'consultations',
  'consultationDataTypes',
  'medicationsList',
  'texts',
  'files',
] as const;

export function listUnreadItems(
  here: DoctorData,
  history: Pick<PatientAggregateHistory, (typeof historyMembers)[number]>,
): UnreadItem[] {
  // Keyed by text because the ids in a consultation's parsed data are object keys; a number would
  // never match them.
  const types = new Map(history.consultationDataTypes.map((type) => [String(type.id), type]));
  const readFile = fileReader(here);
  return [
    ...history.consultations.map(({ created_at, data }) =>
      item('consultations', created_at, () => {
        const fields = fieldsOf(data, types);
        return fields && { content: { fields } };
      }),
    ),
    ...groupMedications(history.medicationsList, history.texts).map(({ created_at, items }) =>
      item('prescribed_medicines', created_at, () => {
        const medicines = items.flatMap((line) => medicineLine(line) ?? []);
        return medicines.length ? { content: { medicines } } : null;
      }),
    ),
    ...Object.values(history.texts).map(({ created_at, incident_date, incident_number, list, ...text }) =>
      item('texts', created_at, () => {
        const written = withLineBreaks(list.filter((line) => line.trim()).join('\n'));
        // The letter flag is tested first, so a text that carries both flags counts as a letter.
        const kind = text.is_letter
          ? 'letter'
          : text.is_analys
            ? 'analyses prescription'
            : 'text prescription';
        const incident = {
          ...(incident_date && { incident_date }),
          ...(incident_number && { incident_number }),
        };
        return written ? { content: { kind, ...incident, text: cut(written) } } : null;
      }),
    ),
    ...history.files.flatMap((file) =>
      file.is_superseded
        ? []
        : item(hasXml(file) ? 'lab_results' : 'documents', file.created_at, () => readFile(file)),
    ),
  ];
}

/**
 * "2024-01-31T09:30:00" becomes "2024-01-31 09:30:00", matching the form of the period's bounds; a
 * "T" sorts after a space and would upset comparisons within a day. A null or otherwise shaped
 * date becomes empty, and such an item is read only when the period has no bounds at all.
 */
const item = (section: RecordSection, date: string | null, read: UnreadItem['read']): UnreadItem => ({
  section,
  date: /^\d{4}-\d\d-\d\d/.test(date ?? '') ? date!.replace('T', ' ') : '',
  read,
});

function fieldsOf(data: string, types: ReadonlyMap<string, ConsultationDataType>) {
  const fields = Object.entries(parseConsultationData(data)).flatMap(([id, text]) => {
    const type = types.get(id);
    const written = type?.is_health_parameters ? measuresText(text) : text.trim();
    // A field that was left out on purpose holds an "n".
    return written && written !== 'n' && (type || !types.size) ? [[type?.name ?? id, cut(written)]] : [];
  });
  return fields.length ? Object.fromEntries(fields) : null;
}

/** "blood pressure systolic 120 mmHg, weight 80 kg" */
export function measuresText(text: string): string {
  // The order follows `measures`, not the stored text, and a measure without a value is left out.
  const values = parseMeasurements(text);
  return measures
    .flatMap(({ key, layoutKey, unit }) => {
      // A key such as "bloodPressureSystolic" becomes "blood pressure systolic".
      const name = layoutKey.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
      return values[key] ? `${name} ${values[key]} ${unit}` : [];
    })
    .join(', ');
}

function medicineLine({ full_name, extra_name, instructions, num }: MedicationsListRow): string | null {
  // `||` rather than `??`, so that an empty full name also falls back to the extra name.
  const name = (full_name || extra_name)?.trim();
  if (!name) return null;
  const taken = instructions?.trim() ? ` — ${instructions.trim()}` : '';
  return cut(withLineBreaks(name + taken) + ((num ?? 0) > 1 ? ` (${num} boxes)` : ''), LONGEST_LINE);
}

const hasXml = ({ type, child_file_type }: PatientFile) =>
  [type, child_file_type].some((each) => each?.toLowerCase() === 'xml');

/**
 * Reads a document's place in the history. A PDF whose results were read too is listed with them. Of one that a later
 * result replaced, only what somebody noted on it still counts.
 */
function fileReader({ db, doctor }: DoctorData) {
  return async (file: PatientFile): Promise<Partial<RecordItem>> => {
    const isXml = file.type?.toLowerCase() === 'xml';
    // Where the file itself isn't XML, hasXml can only have matched its child, so the child's data
    // is read. A replaced result is never opened, which keeps its values out of the answer.
    const stored =
      hasXml(file) && !file.is_replaced ? getFileData(db, isXml ? file.id : file.child_file_id!) : null;
    // A report that can't be read becomes null, and the file is then still listed as a document.
    const report = stored && (await storedLabReport(doctor, stored).catch(() => null));
    const url = `mcp://file/${doctor}/${file.id}`;
    const title = file.title?.trim();
    // Without sections there are no values to show, so the file falls through to the document form
    // below, which overrides the provisional "lab_results".
    if (report?.sections.length)
      return {
        section: 'lab_results',
        content: {
          title: title || labTitles(file.regibox_titles).join(', ') || file.name,
          values: cut(labReportText(report), LONGEST_LAB_RESULT),
          ...(!isXml && { file: url }),
        },
      };
    const note = file.description?.trim();
    return {
      section: 'documents',
      content: {
        kind: documentKindText(file),
        ...(title && { title: cut(title, LONGEST_TITLE) }),
        name: file.name,
        ...(file.is_replaced && { replaced_by_a_later_result: true }),
        ...(note && { note: cut(note, LONGEST_LINE) }),
        ...(!isXml && { file: url }),
      },
    };
  };
}

const pictureTypes = ['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'tif', 'tiff', 'heic'];

function documentKindText({ type, source }: Pick<PatientFile, 'type' | 'source'>): string {
  // Types are matched in lower case; an unlisted one such as "txt" gives "txt file", and a missing
  // one just "file".
  const known = type?.toLowerCase() ?? '';
  if (known === 'pdf') return source === 'scan' || source === 'scan-ai' ? 'scanned PDF' : 'PDF';
  if (pictureTypes.includes(known)) return 'picture';
  if (['doc', 'docx'].includes(known)) return 'Word document';
  if (known === 'xml') return 'XML file';
  if (known === 'dcm') return 'medical image (DICOM): get_file_content does not read it';
  return known ? `${known} file` : 'file';
}
