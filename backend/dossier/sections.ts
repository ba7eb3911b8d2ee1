/*
 * Turns a patient's loaded record and a selection into an ordered list of sections, each a title
 * with functions that make its content. Building the list renders nothing: text, pages and the
 * records fetched by id are produced when blocks or html is called, so unreadable data surfaces
 * from its own section and not while the list is built. Text sections go through addText and
 * derive their HTML from the same blocks that Word gets, while documentSections makes the printed
 * ones from the grouped rows of the history.
 */
import { isDocumentKind } from '#shared/documents/kinds/kinds.ts';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { documentTitle, renderRecord } from '#shared/documents/pages/render.ts';
import { dateText } from '#shared/documents/pages/values.ts';
import { joined } from '#shared/documents/people.ts';
import { type PrintedDocument, printable } from '#shared/documents/print.ts';
import { type DossierSelection, dossierSectionKeys } from '#shared/files/dossier.ts';
import { groupLabRequests } from '#shared/letters/lab-requests.ts';
import { recipientsOf, renderLetter } from '#shared/letters/letter.ts';
import {
  renderLabPrescription,
  renderMedicationsPrescription,
  renderTextPrescription,
} from '#shared/prescriptions/pages.ts';
import { groupMedications, headOf, standaloneTexts } from '#shared/prescriptions/prescription.ts';
import type { PatientAggregateFixedData, PatientAggregateHistory } from '#shared/records/aggregate.ts';
import { type RecordDocumentKind, recordKinds } from '#shared/records/kinds.ts';
import type { Database } from '../core/database.ts';
import { documentStore } from '../documents/documents.ts';
import { blocksHtml, type DocxBlock, paragraph } from './blocks.ts';
import {
  consultationBlocks,
  coverBlocks,
  fileBlocks,
  fixedDataBlocks,
  personalBlocks,
  textBlocks,
} from './text-sections.ts';

export interface PatientDossier {
  db: Database;
  /** It has no signature: a copy of a prescription must not pass for an original. */
  context: PageContext;
  history: PatientAggregateHistory;
  fixed: PatientAggregateFixedData;
}

/** Both functions throw if the section's data can't be read or printed. */
export interface Section {
  title: string;
  /** Absent from a printed form, which Word can't hold. */
  blocks?(): DocxBlock[];
  /**
   * A text section throws at once, while a printed document returns a promise that rejects. A
   * caller that handles failures has to make the call inside its try and await it there.
   */
  html(): string | Promise<string>;
}

/** Returns the cover, then the chosen sections in their order. */
export function buildDossierSections(dossier: PatientDossier, selection: DossierSelection): Section[] {
  const { context, history, fixed } = dossier;
  const has = (key: 'personal' | 'files') => selection.sections.includes(key);
  const sections: Section[] = [
    { title: 'Couverture', blocks: () => coverBlocks(context), html: () => blocksHtml(coverBlocks(context)) },
  ];
  // Both formats run the same closure, so they agree on content and on failure. An unreadable
  // section stays in the list under its title and throws when asked for content, which keeps a
  // failed load from looking like an empty one.
  const addText = (title: string, isUnreadable: boolean, body: () => DocxBlock[]) => {
    const blocks = () => (isUnreadable ? unreadable() : [heading(title), ...body()]);
    sections.push({ title, blocks, html: () => blocksHtml(blocks()) });
  };

  if (has('personal')) addText('Données personnelles', false, () => personalBlocks(context.patient));
  // The names of the chosen types come from this list, so when it failed to load a single throwing
  // section stands in for them.
  if (selection.fixedTypes.length && fixed.failed.includes('fixedDataTypes'))
    addText('Données fixes', true, unreadable);
  // Either failure makes each chosen type unreadable, because a type with missing values or
  // treatments would otherwise look complete.
  const isFixedUnreadable =
    fixed.failed.includes('fixedData') || fixed.failed.includes('chronicTreatmentLists');
  // The order is that of the loaded types, not that of the ids in the selection.
  for (const { id, name } of fixed.fixedDataTypes)
    if (selection.fixedTypes.includes(id)) addText(name, isFixedUnreadable, () => fixedDataBlocks(fixed, id));
  if (selection.consultationTypes.length) {
    const types = history.consultationDataTypes.filter(({ id }) => selection.consultationTypes.includes(id));
    // Types were chosen, so finding none of them in the history counts as unreadable rather than
    // as a patient without consultations.
    const isUnreadable = history.failed.includes('consultations') || !types.length;
    addText('Consultations', isUnreadable, () => consultationBlocks(history.consultations, types));
  }
  // Walks the shared key list, so the order in which the selection names its sections has no
  // effect. The two skipped keys have text sections of their own, before and after this loop.
  for (const key of dossierSectionKeys) {
    if (key === 'personal' || key === 'files' || !selection.sections.includes(key)) continue;
    // The member is both the name looked up among the failures and the property that holds the
    // rows. Without this check a kind that failed to load would pass for one without records.
    const { title, member } = recordKinds[key];
    if (history.failed.includes(member)) addText(title, true, unreadable);
    else sections.push(...documentSections(key, dossier, selection));
  }
  if (has('files')) addText('Fichiers', history.failed.includes('files'), () => fileBlocks(history.files));
  return sections;
}

const heading = (title: string) => paragraph(title, { style: 'Heading1' });

/**
 * The return type never lets it stand in for a body that returns blocks and after a ?? that needs
 * a value.
 */
function unreadable(): never {
  throw new Error('The data could not be read');
}

/** One section for each document of a kind. */
function documentSections(
  kind: RecordDocumentKind,
  { db, context, history }: PatientDossier,
  selection: DossierSelection,
): Section[] {
  const printed = (
    row: { created_at: string | null },
    render: () => PrintedDocument | Promise<PrintedDocument>,
  ) => ({
    title: joined(
      ' du ',
      isDocumentKind(kind) ? documentTitle(kind, row) : recordKinds[kind].title,
      dateText(row.created_at),
    ),
    html: async () => printable(await render()),
  });
  const medications = () => groupMedications(history.medicationsList, history.texts);

  switch (kind) {
    case 'medications':
      return medications().map((group) =>
        printed(group, () => renderMedicationsPrescription(group, context)),
      );
    case 'analyses':
      return groupLabRequests(history.analysesList).map((request) =>
        printed(request, () => renderLabPrescription(request.id, headOf(request), request.tests, context)),
      );
    case 'prescriptions':
    case 'letters': {
      // Letters and prescriptions come from the same texts and differ by is_letter alone. When
      // medications aren't exported, an empty list of groups is passed, so a text that belongs to
      // medicines still appears here.
      const isLetter = kind === 'letters';
      // A text that belongs to medicines is printed with them, if they are exported.
      return standaloneTexts(history.texts, selection.sections.includes('medications') ? medications() : [])
        .filter(({ is_letter }) => Boolean(is_letter) === isLetter)
        .reverse()
        .map((entry, index) => ({
          ...printed(entry, () =>
            isLetter
              ? renderLetter(entry.list.join('\n'), headOf(entry), context, [
                  recipientsOf(entry).doctors[0] ?? null,
                ])
              : renderTextPrescription(entry, context),
          ),
          // The index counts after the filter and the reverse, so three letters give one shared
          // heading, in the first section listed, and three runs of text.
          blocks: () => [
            ...(index === 0 ? [heading(isLetter ? 'Lettres' : 'Prescriptions')] : []),
            ...textBlocks(entry, context),
          ],
        }));
    }
    default:
      return history[recordKinds[kind].member].map((row) =>
        printed(row, () => {
          // Runs when the page is rendered, so a kind without a printed page still gets its titled
          // sections, and each of them rejects.
          if (!isDocumentKind(kind)) throw new Error(`${kind} has no printed page`);
          return renderRecord(kind, documentStore(kind).get(db, row.id) ?? unreadable(), context);
        }),
      );
  }
}
