/*
 * Builds the ZIP archive of a patient's files in two steps. `planDossierFilesZip` settles names
 * and sizes and notes what can't be read; `zipEntries` then reads the entries one after the other
 * and yields the archive as it grows. Files on disk are opened only in the second step, but
 * unpacked originals and printed reports are held in memory from the plan on.
 */
import { createReadStream } from 'node:fs';
import { access, constants, readFile, stat } from 'node:fs/promises';
import { extensionOfName, normalizeExtension } from '#shared/files/file-types.ts';
import { sourceRules } from '#shared/files/sources.ts';
import { printableLabReport } from '#shared/labs/print.ts';
import { readCnsOriginalsArchive, revokedDocumentIds } from '../cns/cns.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import type { DoctorData } from '../core/database.ts';
import { desktop } from '../core/processes/desktop.ts';
import { type FileRow, resolveStoredFile } from '../files/files.ts';
import { storedLabReport } from '../labs/labs.ts';

type ListedFile = Pick<
  FileRow,
  'id' | 'patient_id' | 'uuid' | 'name' | 'type' | 'source' | 'cns_document_id'
>;

/**
 * `size` must be known before anything is read, since both the limit and the progress are reckoned
 * from it.
 */
interface Entry {
  name: string;
  size: number;
  read(): AsyncIterable<Uint8Array> | Iterable<Uint8Array>;
}

const MISSING_LIST = 'MISSING_FILES.txt';
/** The ZIP writer has 32-bit offsets. The rest of the 4 GiB is room for the headers. */
const LARGEST_ARCHIVE = 4_200_000_000;

/**
 * Lists what the archive of a patient's files will hold, and the files that it can't include. `onFile` is called before
 * each file, and may throw to cancel.
 */
export async function planDossierFilesZip({ db, doctor }: DoctorData, patientId: number, onFile: () => void) {
  // Newest first, so among files of the same name the newest keeps it and the older ones get a
  // number.
  const files = db.all<ListedFile>`SELECT id, patient_id, uuid, name, type, source, cns_document_id
    FROM files INDEXED BY idx_files_patient_id WHERE patient_id = ${patientId} AND parent_id IS NULL ORDER BY id DESC`;
  // The list's own name is taken from the start: a patient's file called so becomes
  // `MISSING_FILES-1.txt`.
  const unique = uniqueNames(MISSING_LIST);
  const revoked = revokedDocumentIds(db, patientId);
  const entries: Entry[] = [];
  const missing: { id: number; name: string }[] = [];
  let total = 0;
  // Takes a file's entries together or not at all. At 4.1 billion bytes a file of 200 million is
  // turned down, yet a later one of 50 million still fits.
  const add = (found: Entry[]) => {
    const size = found.reduce((sum, entry) => sum + entry.size, 0);
    if (total + size > LARGEST_ARCHIVE) throw new Error('the archive is full');
    total += size;
    entries.push(...found);
  };
  // Turns a failure, a full archive included, into a line of the missing list, so one bad file
  // doesn't end the export.
  const include = async (id: number, name: string, read: () => Promise<Entry[]>) => {
    try {
      add(await read());
      return true;
    } catch (error) {
      console.error('dossier_export_file_unreadable', id, (error as Error).message);
      missing.push({ id, name });
      return false;
    }
  };
  // `onFile` is called outside `include`, which would otherwise swallow the error that cancels.
  for (const file of files) {
    onFile();
    const isIncluded = await include(file.id, file.name || `file-${file.id}`, async () => {
      const path = await resolveStoredFile(doctor, file);
      if (!path) throw new Error('not on disk');
      return entriesOf(file, path, unique, revoked.has(file.cns_document_id ?? ''));
    });
    // Tried only after the XML itself went in. If the report fails, it is listed as missing under
    // its own PDF name.
    if (isIncluded && file.type && normalizeExtension(file.type) === 'xml')
      await include(file.id, printedName(file), () => printedResult(doctor, file, unique));
  }
  // Without a single entry no list is added, and the caller learns of the gaps from `missing`
  // alone.
  if (entries.length && missing.length)
    entries.push(
      heldEntry(MISSING_LIST, Buffer.from(missing.map(({ id, name }) => `${id}\t${name}`).join('\n'))),
    );
  return {
    entries,
    missing: missing.map(({ name }) => name),
    isUntrusted: files.some(({ source }) => sourceRules(source).isUntrusted),
  };
}

const heldEntry = (name: string, data: Uint8Array): Entry => ({
  name,
  size: data.length,
  read: () => [data],
});

async function entriesOf(
  file: ListedFile,
  path: string,
  unique: (name: string) => string,
  isRevoked: boolean,
): Promise<Entry[]> {
  // One stored file becomes a folder with several entries. The folder's name is made unique first,
  // then each path in it; a revoked `a.pdf` is named `a (annulé).pdf`.
  if (file.source === 'cns-original') {
    const originals = await readCnsOriginalsArchive(await readFile(path));
    const folder = unique(sanitizeDossierFileName(file.name?.replace(/\.tar\.br$/i, '') || `cns-${file.id}`));
    // The CNS's pages never change, and would pass for a valid certificate.
    const nameOf = (name: string) => (isRevoked ? name.replace(/(\.pdf)?$/i, ' (annulé)$&') : name);
    return originals.map(({ name, data }) => heldEntry(unique(`${folder}/${nameOf(name)}`), data));
  }
  // Checked while planning, so that an unreadable file lands in the missing list instead of
  // breaking the archive halfway.
  await access(path, constants.R_OK);
  const { size } = await stat(path);
  const name = sanitizeDossierFileName(file.name || `file-${file.id}`);
  // The stored type goes before the name's own extension. With the ending `.xml`, `Result.XML`
  // keeps its name and `Result` becomes `Result.xml`.
  const ending = `.${file.type ? normalizeExtension(file.type) : extensionOfName(name)}`;
  const read = () => createReadStream(path, { highWaterMark: 2 ** 18 });
  return [{ name: unique(name.toLowerCase().endsWith(ending) ? name : name + ending), size, read }];
}

/** Few people can read a lab result that came as XML alone, so its printed report goes beside it. */
async function printedResult(
  doctor: DoctorCode,
  file: ListedFile,
  unique: (name: string) => string,
): Promise<Entry[]> {
  // A report with neither sections nor comments adds nothing, and doesn't count as missing.
  const report = await storedLabReport(doctor, file);
  if (!report?.sections.length && !report?.recordComments) return [];
  return [heldEntry(unique(printedName(file)), await desktop().hidden.pdf(printableLabReport(report)))];
}

const printedName = ({ id, name }: ListedFile): string =>
  `${sanitizeDossierFileName(name?.replace(/\.xml$/i, '') || `file-${id}`)}.pdf`;

/**
 * Slashes become underscores, so a name can't open a folder: `../a` turns into `.._a`. A name that
 * is empty or only dots becomes `dossier`.
 */
export const sanitizeDossierFileName = (name: string | null | undefined): string =>
  (name ?? '')
    .replace(/[\\/:*?"<>|\p{Cc}]/gu, '_')
    .trim()
    .replace(/^\.+$/, '') || 'dossier';

/** Names that differ only in case would overwrite each other when the archive is unpacked on Windows or macOS. */
function uniqueNames(reserved: string): (name: string) => string {
  // Normalised as well, because an accented letter can be written as one character or as two.
  const keyOf = (name: string) => name.normalize().toLowerCase();
  const used = new Set([keyOf(reserved)]);
  return (name) => {
    let free = name;
    // Numbers the original name each time: `a.pdf`, `a-1.pdf`, `a-2.pdf`. The pattern stops at a
    // slash, so a dot in a folder's name isn't taken for an extension.
    for (let number = 1; used.has(keyOf(free)); number++) free = name.replace(/(\.[^./]*)?$/, `-${number}$&`);
    used.add(keyOf(free));
    return free;
  };
}

/** Yields the archive piece by piece. Scans and PDFs are compressed already, so the entries are only stored. */
export async function* zipEntries(entries: readonly Entry[], onProgress: (part: number) => void) {
  const { Zip, ZipPassThrough } = await import('fflate');
  // The ZIP writer delivers through a callback, which can't yield. Its pieces wait here, and the
  // next chunk is read only once the consumer has taken them.
  const pending: Uint8Array[] = [];
  const zip = new Zip((error, chunk) => {
    if (error) throw error;
    pending.push(chunk);
  });
  const total = entries.reduce((sum, { size }) => sum + size, 0);
  let written = 0;
  for (const { name, read } of entries) {
    const entry = new ZipPassThrough(name);
    zip.add(entry);
    for await (const chunk of read()) {
      entry.push(chunk);
      written += chunk.length;
      onProgress(written / total);
      yield* pending.splice(0);
    }
    // The empty last piece closes the entry. What the writer adds for it goes out with the next
    // yield.
    entry.push(new Uint8Array(), true);
  }
  // Writes the archive's directory, so the pieces still waiting must be yielded after it.
  zip.end();
  yield* pending;
}
