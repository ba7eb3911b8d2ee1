/*
 * Turns a patient's stored medications and texts into lists of printable documents: an entry for
 * each medication group, and one for each copy of a text or letter. Both lists start from the same
 * read, so a text can be told apart from one that is printed with medications. An entry has its
 * title at once, while the page code is loaded only when a page or a plain text is asked for.
 */
import type { PageContext } from '#shared/documents/pages/context.ts';
import type { PrintedDocument } from '#shared/documents/print.ts';
import { fillPrescriptionFreeText } from '#shared/prescriptions/free-text.ts';
import {
  groupMedications,
  headOf,
  standaloneTexts,
  type TextEntry,
  withLineBreaks,
} from '#shared/prescriptions/prescription.ts';
import { documentTitleOf } from '#shared/records/documents.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import type { DoctorData } from '../core/database.ts';
import { pageContext, printedDocument } from '../documents/documents.ts';
import type { DocumentText, PatientDocumentKind } from '../record/record.ts';
import { getMedicationsList } from './medication-lists.ts';
import { getTexts } from './texts.ts';

// The pages need the 2D code library, which is too large to load at start-up.
const pages = () => import('#shared/prescriptions/pages.ts');

/**
 * The grouping needs the texts as well as the medication rows, so both are read here for the same
 * patient and handed on together.
 */
function readPrescriptions({ db }: DoctorData, patientId: number) {
  const texts = getTexts(db, [patientId]);
  return { texts, medications: groupMedications(getMedicationsList(db, [patientId]), texts) };
}

const medications: PatientDocumentKind = {
  kind: 'medications',
  labelKey: recordKinds.medications.labelKey,
  title: recordKinds.medications.title,
  list: (here, patientId) =>
    readPrescriptions(here, patientId).medications.map((group) =>
      printedDocument(
        here,
        'medications',
        group,
        documentTitleOf('medications', [group.items[0]?.full_name]),
        async (context) => (await pages()).renderMedicationsPrescription(group, context),
      ),
    ),
};

/** A letter to several colleagues has a copy for each, and one without an address for the patient. */
interface TextCopy {
  /**
   * Without an id the name still reaches the title and copyFor.
   */
  addressee?: { id?: number; name: string };
  render(context: PageContext): Promise<PrintedDocument>;
}

/** Letters are stored as texts too, so the two kinds differ only in their pages. */
export function textDocuments(
  kind: 'prescriptions' | 'letters',
  copiesOf: (entry: TextEntry) => TextCopy[],
): PatientDocumentKind {
  const { labelKey, title } = recordKinds[kind];
  return {
    kind,
    labelKey,
    title,
    // A null or 0 in is_letter counts as a prescription. Integer keys come out in ascending order,
    // so reversing puts the highest id first; the copies of one entry stay in the order copiesOf
    // gave.
    list(here, patientId) {
      const { texts, medications } = readPrescriptions(here, patientId);
      // Membership goes by object identity, so this needs standaloneTexts to return the very
      // entries of texts, not copies.
      const standalone = new Set(standaloneTexts(texts, medications));
      return Object.values(texts)
        .filter(({ is_letter }) => Boolean(is_letter) === (kind === 'letters'))
        .reverse()
        .flatMap((entry) =>
          copiesOf(entry).map(({ addressee, render }) => ({
            ...printedDocument(here, kind, entry, documentTitleOf(kind, entry.list, addressee?.name), render),
            addressee: addressee?.id,
            copyFor: addressee?.name,
            printedWith: standalone.has(entry) ? undefined : 'medications',
            // The addressee isn't passed on, so the copies of a letter share one plain text.
            text: () => plainText(entry, pageContext(here.db, patientId, { kind, id: entry.id })),
          })),
        );
    },
  };
}

/**
 * Both notes are always present: without particularités the first one holds an empty string.
 */
async function plainText(entry: TextEntry, context: PageContext): Promise<DocumentText> {
  const { particularLabels } = await pages();
  const { particularites, remarques } = headOf(entry);
  return {
    body: fillPrescriptionFreeText(withLineBreaks(entry.list.join('\n')), context),
    notes: [
      ['Particularités :', particularites.map((key) => particularLabels[key]).join(', ')],
      ['Remarque(s) :', remarques.trim()],
    ],
  };
}

export const prescriptionDocuments = [
  medications,
  textDocuments('prescriptions', (entry) => [
    { render: async (context) => (await pages()).renderTextPrescription(entry, context) },
  ]),
];
