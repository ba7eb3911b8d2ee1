/*
 * Gathers a patient's record, renders the chosen sections as one PDF or Word document, saves it,
 * and then saves the patient's files as a zip. Rendering comes before the question of where to
 * save, so nothing is asked for an export that turns out empty. Sections that fail are collected
 * in `absent` and reported by title. Every call of `advance` is also a point where a cancelled
 * export stops, as it throws a refusal.
 */
import { Readable } from 'node:stream';
import { localDay } from '#shared/dates.ts';
import { fullName, joined, type PrintedPatient } from '#shared/documents/people.ts';
import { type DossierSelection, isWordSection } from '#shared/files/dossier.ts';
import { logActivity } from '../core/calls/activity-log.ts';
import type { Database } from '../core/database.ts';
import type { Call } from '../core/operation.ts';
import { askWorker } from '../core/processes/worker.ts';
import { Refusal, refuse } from '../core/refusal.ts';
import { pageContext } from '../documents/documents.ts';
import { writeCopy } from '../files/files.ts';
import { getPatientAggregateFixedData, getPatientAggregateHistory } from '../record/record.ts';
import { planDossierFilesZip, sanitizeDossierFileName, zipEntries } from './archive.ts';
import { archiveName, type ChoosePlace } from './places.ts';
import { buildDossierSections, type Section } from './sections.ts';
import type { tasks } from './write.worker.ts';

export interface ExportRequest extends DossierSelection {
  patientId: number;
  format: keyof typeof formats;
}

/** Reports the progress of a step, and refuses once the user has cancelled. */
type Advance = (part: number | null, step: 'sections' | 'saving' | 'files') => void;

const worker = askWorker<typeof tasks>('record-export-write');
/**
 * The keys are also the allowed values of `format`. Both writers take the same arguments and
 * return the bytes with the set of absent sections.
 */
const formats = {
  pdf: writePdf,
  docx: writeWord,
};

/** Saves a patient's record where the user chooses, then the archive of the files. The answer names what is absent. */
export async function exportPatientDossier(
  call: Call,
  request: ExportRequest,
  choose: ChoosePlace,
  advance: Advance,
) {
  const { db } = call;
  const { patientId, format } = request;
  const context = pageContext(db, patientId);
  logActivity(call, 'patients', 'getPatient', { patientId });
  const fixed = getPatientAggregateFixedData(call, patientId);
  // Word takes only some sections. `request` itself keeps the full list, so a Word export that
  // includes the files still gets its archive.
  const sections = buildDossierSections(
    { here: call, patientId, context, fixed, history: getPatientAggregateHistory(db, [patientId]) },
    { ...request, sections: request.sections.filter((key) => format === 'pdf' || isWordSection(key)) },
  );
  const title = joined(' — ', 'Dossier médical', fullName(context.patient));
  const { bytes, absent } = await formats[format](sections, title, advance);
  // The first section is the cover, which doesn't count as content. `every` is true for an empty
  // list, so a selection that yields only the cover is refused as well.
  if (sections.slice(1).every((section) => absent.has(section))) refuse('dossier_empty');

  // Also the last chance to cancel before the user is asked for a place.
  advance(null, 'saving');
  const name = dossierFileBaseName(context.patient);
  // Null means that no place was chosen.
  const filePath = (await choose(format, name)) ?? refuse('cancelled');
  await writeCopy({ open: () => Readable.from([bytes]), isUntrusted: false }, filePath);
  return {
    filePath,
    absent: [...absent].map((section) => section.title),
    archive: request.sections.includes('files')
      ? await saveDossierFilesZip(call, patientId, () => choose('zip', archiveName(name)), advance)
      : null,
  };
}

export const nameDossier = (db: Database, patientId: number) => ({
  name: dossierFileBaseName(pageContext(db, patientId).patient),
  hasFiles: db.value<number>`SELECT EXISTS (SELECT 1 FROM files WHERE patient_id = ${patientId})` === 1,
});

/**
 * `Thill/X` and `Jos` give `dossier-Thill_X-Jos-` and the day as eight digits. Runs of hyphens
 * shrink to one.
 */
const dossierFileBaseName = ({ surname, name }: PrintedPatient) =>
  ['dossier', ...[surname, name].map(sanitizeDossierFileName), localDay().replaceAll('-', '')]
    .join('-')
    .replace(/-+/g, '-');

/** Renders the sections one after the other. One that fails doesn't hold back the rest. */
async function renderEach<Part>(sections: Section[], advance: Advance, render: (section: Section) => Part) {
  // Keyed by section and filled in order, so the parts line up with the sections that succeeded.
  const parts = new Map<Section, Awaited<Part>>();
  const absent = new Set<Section>();
  for (const [index, section] of sections.entries()) {
    // Stands outside the `try`, or a cancellation would be taken for a failed section and the
    // export would go on. Four sections report 0, 0.25, 0.5 and 0.75.
    advance(index / sections.length, 'sections');
    try {
      // The `await` has to be inside the `try`, so that a rejected promise is caught as well.
      parts.set(section, await render(section));
    } catch (error) {
      console.error(`[dossier] ${section.title} was left out:`, error);
      absent.add(section);
    }
  }
  return { parts, absent };
}

async function writePdf(sections: Section[], title: string, advance: Advance) {
  const { parts, absent } = await renderEach(sections, advance, ({ pdf }) => pdf());
  const { bytes, failed } = await worker.mergeDossierPdfs([...parts.values()], title);
  // The indexes count the merged PDFs, not all sections. If B of A, B and C failed to render,
  // index 1 means C.
  for (const index of failed) absent.add([...parts.keys()][index]!);
  return { bytes, absent };
}

async function writeWord(sections: Section[], title: string, advance: Advance) {
  const { parts, absent } = await renderEach(
    sections,
    advance,
    async ({ blocks }) => (await blocks?.()) ?? [],
  );
  const [cover = [], ...rest] = parts.values();
  // Only the first block after the cover is marked, on a copy, so the section's own block stays as
  // it was.
  const body = rest.flat().map((block, index) => (index === 0 ? { ...block, pageBreakBefore: true } : block));
  return { bytes: await worker.buildDocxPackage([...cover, ...body], title), absent };
}

/** Returns null for a patient without files. A refusal is part of the answer, since the document is saved by then. */
async function saveDossierFilesZip(
  call: Call,
  patientId: number,
  choose: () => Promise<string | null>,
  advance: Advance,
) {
  // Declared outside the `try`, so that a refusal further down can still name the missing files.
  const missing: string[] = [];
  try {
    const { entries, isUntrusted, ...plan } = await planDossierFilesZip(call, patientId, () =>
      advance(null, 'files'),
    );
    missing.push(...plan.missing);
    // Nothing found and nothing missing means no files at all. Nothing found but some missing is a
    // refusal, which the `catch` below turns into an answer.
    if (!entries.length && !missing.length) return null;
    if (!entries.length) refuse('dossier_files_unreadable');
    const filePath = (await choose()) ?? refuse('cancelled');
    // A function, so that the zip is only begun when the copy opens it, and its entries flow to
    // the disk as they are made.
    const open = () => Readable.from(zipEntries(entries, (part) => advance(part, 'files')));
    await writeCopy({ open, isUntrusted }, filePath);
    return { filePath, missing, refusal: null };
  } catch (error) {
    // Other errors are faults and go on to the caller.
    if (!(error instanceof Refusal)) throw error;
    return { filePath: null, missing, refusal: error.code };
  }
}
