import { groupLabRequests } from '#shared/letters/lab-requests.ts';
import { headOf } from '#shared/prescriptions/prescription.ts';
import { documentTitleOf } from '#shared/records/documents.ts';
import { recordKinds } from '#shared/records/kinds.ts';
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
      const [first] = request.tests;
      const title = documentTitleOf('analyses', [first?.label, first?.desc, first?.code]);
      return printedDocument(here, request, title, async (context) => {
        const { renderLabPrescription } = await import('#shared/prescriptions/pages.ts');
        return renderLabPrescription(request.id, headOf(request), request.tests, context);
      });
    }),
};

const letters = textDocuments('letters', async (entry, context) => {
  const { renderLetter, recipientsOf } = await import('#shared/letters/letter.ts');
  const [addressee = null] = recipientsOf(entry).doctors;
  return renderLetter(entry.list.join('\n'), headOf(entry), context, [addressee]);
});

export const letterDocuments = [labRequests, letters];
