/*
 * Turns a patient's data and the user's selection into a list of titled sections, each of which
 * prints itself as a PDF and, unless it is a printed form, also gives blocks for Word. Building
 * the list renders nothing: texts are composed, and documents opened, when a section's own
 * function is called. Data that couldn't be read still gets a section, which throws at that
 * moment, so one failure needn't stop the others.
 */
import { readFile } from 'node:fs/promises';
import type { PageContext } from '#shared/documents/pages/context.ts';
import { dateText } from '#shared/documents/pages/values.ts';
import { joined } from '#shared/documents/people.ts';
import { type DossierSelection, dossierSectionKeys } from '#shared/files/dossier.ts';
import type { PatientAggregateFixedData, PatientAggregateHistory } from '#shared/records/aggregate.ts';
import { type RecordDocumentKind, recordKinds } from '#shared/records/kinds.ts';
import type { DoctorData } from '../core/database.ts';
import { desktop } from '../core/processes/desktop.ts';
import { findDocumentKind } from '../record/record.ts';
import { blocksHtml, type DocxBlock, paragraph } from './blocks.ts';
import {
  consultationBlocks,
  coverBlocks,
  fileBlocks,
  fixedDataBlocks,
  personalBlocks,
  textBlocks,
} from './text-sections.ts';

/**
 * `history` and `fixed` come already read. Their `failed` lists name what couldn't be, and are
 * checked before an empty list may count as no data.
 */
export interface PatientDossier {
  here: DoctorData;
  patientId: number;
  context: PageContext;
  history: PatientAggregateHistory;
  fixed: PatientAggregateFixedData;
}

/** Both functions throw if the section's data can't be read or printed. */
export interface Section {
  title: string;
  /** Absent from a printed form, which Word can't hold. */
  blocks?(): DocxBlock[] | Promise<DocxBlock[]>;
  pdf(): Promise<Uint8Array>;
}

/** Returns the cover, then the chosen sections in their order. */
export function buildDossierSections(dossier: PatientDossier, selection: DossierSelection): Section[] {
  const { context, history, fixed } = dossier;
  const has = (key: 'personal' | 'files') => selection.sections.includes(key);
  const sections = [textSection('Couverture', () => coverBlocks(context))];
  // `isUnreadable` is settled while the list is built, but the error comes only with rendering, so
  // the title stays in the list.
  const addText = (title: string, isUnreadable: boolean, body: () => DocxBlock[]) =>
    sections.push(textSection(title, () => (isUnreadable ? unreadable() : [heading(title), ...body()])));

  if (has('personal')) addText('Données personnelles', false, () => personalBlocks(context.patient));
  // Without the types there are no names to print, so one section under a general title stands for
  // all chosen types.
  if (selection.fixedTypes.length && fixed.failed.includes('fixedDataTypes'))
    addText('Données fixes', true, unreadable);
  const isFixedUnreadable =
    fixed.failed.includes('fixedData') || fixed.failed.includes('chronicTreatmentLists');
  for (const { id, name } of fixed.fixedDataTypes)
    if (selection.fixedTypes.includes(id)) addText(name, isFixedUnreadable, () => fixedDataBlocks(fixed, id));
  if (selection.consultationTypes.length) {
    const types = history.consultationDataTypes.filter(({ id }) => selection.consultationTypes.includes(id));
    // If none of the chosen ids is a known type, the section fails instead of claiming that there
    // is no data: chosen [9] with known types 1 to 3 leaves `types` empty.
    const isUnreadable = history.failed.includes('consultations') || !types.length;
    addText('Consultations', isUnreadable, () => consultationBlocks(history.consultations, types));
  }
  for (const key of dossierSectionKeys) {
    if (key === 'personal' || key === 'files' || !selection.sections.includes(key)) continue;
    // Unlike the texts, documents are listed right away. An error caught here costs only this
    // kind, which gets a single failing section in its place.
    try {
      sections.push(...documentSections(key, dossier, selection));
    } catch (error) {
      console.error(`[dossier] ${key} could not be listed:`, error);
      addText(recordKinds[key].title, true, unreadable);
    }
  }
  if (has('files')) addText('Fichiers', history.failed.includes('files'), () => fileBlocks(history.files));
  return sections;
}

const textSection = (title: string, blocks: () => DocxBlock[]): Section => ({
  title,
  blocks,
  // Being async, it turns an error thrown by `blocks` into a rejected promise.
  pdf: async () => desktop().hidden.pdf(blocksHtml(blocks())),
});

const heading = (title: string) => paragraph(title, { style: 'Heading1' });

function unreadable(): never {
  throw new Error('The data could not be read');
}

/** Word gets all texts of a kind under one heading. */
const wordHeadings: Partial<Record<RecordDocumentKind, string>> = {
  prescriptions: 'Prescriptions',
  letters: 'Lettres',
};

/** One section for each document of a kind. */
function documentSections(
  key: RecordDocumentKind,
  { here, patientId }: PatientDossier,
  selection: DossierSelection,
): Section[] {
  const { list } = findDocumentKind(key) ?? unreadable();
  // The first filter compares neighbours only, so it relies on copies of a document standing next
  // to each other: ids 7, 7, 5 become 7, 5. The second leaves out a document that is printed with
  // another chosen section, which would otherwise show it twice.
  const documents = list(here, patientId);
  return (
    documents
      // One copy is enough. The first of a sick leave has all its parts.
      .filter(({ id }, at) => documents[at - 1]?.id !== id)
      .filter(({ printedWith }) => !selection.sections.some((chosen) => chosen === printedWith))
      .map(({ date, open, text }, index) => ({
        title: joined(' du ', recordKinds[key].title, dateText(date)),
        async pdf() {
          // The content is either a file on disk, read here, or the bytes themselves.
          const { content } = await open({ isCopy: true });
          return 'path' in content ? readFile(content.path) : content;
        },
        blocks:
          text &&
          (async () => [
            ...(index === 0 ? [heading(wordHeadings[key] ?? recordKinds[key].title)] : []),
            ...textBlocks(date, await text()),
          ]),
      }))
  );
}
