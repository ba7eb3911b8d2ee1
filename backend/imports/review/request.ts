import { z } from 'zod';
import { day, doctorCode, flag, listOf, oneOf, record, shortText, whole } from '../../core/calls/fields.ts';
import type { ImportChoices } from '../source.ts';

/** What the user chooses before the review. */
export const importRequest = record({
  /** "replace" first empties the databases of these doctors. */
  mode: oneOf('add', 'replace'),
  /** What happens to the cards of patients who are here already. */
  cards: oneOf('keep', 'complete', 'update'),
  doctors: listOf(record({ doctor: doctorCode, ownerIds: listOf(shortText), isArchived: flag }), 200),
  /** The doctors of the export come too: those who aren't here yet are created. */
  isPractice: flag,
  from: day.nullable(),
  until: day.nullable(),
  withInvoices: flag,
  documentsFolder: shortText.nullable(),
  /** The folder for the documents of doctors who have none yet. */
  documentsDisk: shortText.nullable(),
  invoiceStartNumber: whole.nullable(),
  own: z.record(shortText, z.union([z.boolean(), shortText])),
});
export type ImportRequest = z.output<typeof importRequest>;

export function choicesOf(request: ImportRequest, doctor: string): ImportChoices {
  const { from, until, withInvoices, documentsFolder, own, doctors, isPractice } = request;
  return {
    ownerIds: doctors.find((each) => each.doctor === doctor)?.ownerIds ?? [],
    practice: isPractice ? doctors.map(({ ownerIds }) => ownerIds) : null,
    from,
    until,
    withInvoices,
    documentsFolder,
    own,
  };
}

/** Everything that the export has of these doctors, for an import that nobody sets up on screen. */
export const wholeExport = (
  doctors: ImportRequest['doctors'],
  own: ImportRequest['own'],
  cards: ImportRequest['cards'] = 'complete',
): ImportRequest => ({
  mode: 'add',
  cards,
  doctors,
  isPractice: false,
  from: null,
  until: null,
  withInvoices: true,
  documentsFolder: null,
  documentsDisk: null,
  invoiceStartNumber: null,
  own,
});
