/*
 * Turns a patient's lab requests and letters into entries for the list of documents, each with a
 * function that renders its pages. The page code is imported inside those functions, so that
 * building the list doesn't load it. A lab request gives one document, while a letter can give a
 * copy for each addressee.
 */
import type { PageContext } from '#shared/documents/pages/context.ts';
import { joined } from '#shared/documents/people.ts';
import { groupLabRequests } from '#shared/letters/lab-requests.ts';
import { headOf, readMeta } from '#shared/prescriptions/prescription.ts';
import { documentTitleOf } from '#shared/records/documents.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { type LetterDoctorRecipient, parseLetterRecipients } from '#shared/records/letter-recipients.ts';
import { printedDocument } from '../documents/documents.ts';
import { textDocuments } from '../prescriptions/prescriptions.ts';
import type { PatientDocumentKind } from '../record/record.ts';
import { getAnalysesList } from './lab-requests.ts';

const labRequests: PatientDocumentKind = {
  kind: 'analyses',
  labelKey: recordKinds.analyses.labelKey,
  title: recordKinds.analyses.title,
  list: (here, patientId) =>
    groupLabRequests(getAnalysesList(here.db, [patientId])).map((request) => {
      // The title is drawn from the first test alone, however many the request has.
      const [first] = request.tests;
      const title = documentTitleOf('analyses', [first?.label, first?.desc, first?.code]);
      return printedDocument(here, 'analyses', request, title, async (context) => {
        const { renderLabPrescription } = await import('#shared/prescriptions/pages.ts');
        return renderLabPrescription(request.id, headOf(request), request.tests, context);
      });
    }),
};

const letters = textDocuments('letters', (entry) => {
  // Missing or unreadable recipients count as no doctors, so the letter can still be printed.
  const { doctors } = parseLetterRecipients(readMeta(entry.meta).letter_recipients) ?? { doctors: [] };
  const copyFor = (addressee: LetterDoctorRecipient | null) => async (context: PageContext) => {
    const { renderLetter } = await import('#shared/letters/letter.ts');
    return renderLetter(entry.list.join('\n'), headOf(entry), context, [addressee]);
  };
  // With one doctor or none there is a single copy, and it names no addressee to choose by.
  if (doctors.length < 2) return [{ render: copyFor(doctors[0] ?? null) }];
  // Two doctors give three copies: one for each, and the patient's, which is rendered without a
  // doctor as recipient.
  return [
    ...doctors.map((doctor) => ({
      addressee: { id: doctor.id, name: doctor.lines?.[0] ?? joined(' ', doctor.t, doctor.s, doctor.n) },
      render: copyFor(doctor),
    })),
    { addressee: { name: 'Patient' }, render: copyFor(null) },
  ];
});

export const letterDocuments = [labRequests, letters];
