/*
 * Takes the PDFs out of a CNS answer, keeps them as one archive among the patient's files, and
 * finds and reads them again by document id. `keepOriginals` extracts, checks whether the document
 * already has a file, packs and stores; `findCnsOriginals` and `readOriginals` lead back from the
 * id to the PDFs. `withoutOriginals` gives the same answer without its bulky parts. The file's
 * source and name prefix tie storing and finding together, so they have to change together.
 */
import { readFile } from 'node:fs/promises';
import { type CertificateKind, certificateKinds, originalNameOf } from '#shared/cns/certificates.ts';
import { localMoment, parseMoment } from '#shared/dates.ts';
import { recordKinds } from '#shared/records/kinds.ts';
import { reportError } from '../../core/calls/reports.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { readDocument, storeDocument } from '../../files/files.ts';
import { type CnsOriginal, packCnsOriginalsArchive, readCnsOriginalsArchive } from './originals-archive.ts';
import type { StoredAnswer } from './outcomes.ts';

const SOURCE = 'cns-original';

export interface Archive {
  kind: keyof typeof namings;
  patientId: number;
  documentId: string;
  /** Without the extension. */
  name: string;
  title: string;
  sentAt?: string | null;
}

/** Stores the PDFs of an accepted answer among the patient's files, once per document. */
export async function keepOriginals(
  here: DoctorData,
  answer: StoredAnswer | null,
  { kind, patientId, documentId, name, title, sentAt }: Archive,
): Promise<'stored' | 'present' | 'none'> {
  const originals = extractCnsOriginalPdfs(answer, kind);
  if (!originals.length) {
    // An answer with signed XML but no usable PDF is reported as an error, while the caller just
    // gets `none`. An answer without signed XML passes silently.
    if (answer?.signedXml)
      reportError(new Error('no PDF in the signed XML'), 'cns-originals-missing', here.doctor);
    return 'none';
  }
  // Spares the packing when the file is already there.
  if (findCnsOriginals(here.db, documentId)) return 'present';
  // The time of sending dates both the archive's entries and the file. If it is missing or can't
  // be read, the present moment is used.
  const time = parseMoment(sentAt) ?? new Date();
  const bytes = await packCnsOriginalsArchive(originals, time);
  return storeDocument<'stored' | 'present'>(here, {
    source: SOURCE,
    patient: patientId,
    parts: [{ name: `${name}.tar.br`, type: 'tar.br', bytes }],
    details: { title, cnsDocumentId: documentId, createdAt: localMoment(time) },
    place(_, insert) {
      // Asked again, because another call may have stored the same document while this one was
      // packing.
      if (findCnsOriginals(here.db, documentId)) return 'present';
      insert();
      return 'stored';
    },
  });
}

export function certificateArchive(kind: CertificateKind, patientId: number, documentId: string): Archive {
  // A type `certificate-travail` gives `ecit-travail-` followed by the document id.
  const name = `ecit-${certificateKinds[kind].certificateType.replace('certificate-', '')}-${documentId}`;
  return { kind: 'certificate', patientId, documentId, name, title: `${recordKinds[kind].title} (PDF CNS)` };
}

export function withoutOriginals(answer: StoredAnswer | null): StoredAnswer | null {
  if (!answer) return null;
  // Builds a copy without the two large fields; the answer passed in keeps them.
  const { signedXml: _xml, pdfBase64: _pdf, ...compact } = answer;
  return compact;
}

/** Returns the id of the file that holds a document's originals. */
export const findCnsOriginals = (
  db: Database,
  documentId: string,
  kind?: Archive['kind'],
): number | undefined =>
  db.value<number>`SELECT id FROM files WHERE cns_document_id = ${documentId} AND source = ${SOURCE}
    AND name LIKE ${kind === 'memoire' ? 'mh-%' : '%'}`;

export async function readOriginals(here: DoctorData, fileId: number): Promise<CnsOriginal[]> {
  return readCnsOriginalsArchive(await readFile((await readDocument(here, fileId)).path));
}

/** The names of the originals by their document's `subtype`, in print order. The subtypes are assumed. */
const namings = {
  memoire: new Map([
    ['', 'memoire.pdf'],
    ['dmmhrb', 'memoire.pdf'],
  ]),
  certificate: new Map(
    ['caisse', 'employeur', 'patient'].map((copy, index) => [copy, originalNameOf(index + 1)]),
  ),
};

function extractCnsOriginalPdfs(answer: StoredAnswer | null, kind: Archive['kind']): CnsOriginal[] {
  // Without signed XML this is an empty text, which yields no segments, and just `pdfBase64`
  // remains to be looked at.
  const xml = Buffer.from(String(answer?.signedXml ?? ''), 'base64').toString();
  // Cuts the XML at each `document` tag, with or without a namespace prefix. The lookahead keeps
  // longer tag names from matching, and `slice(1)` drops what precedes the first tag. Each segment
  // then begins with that tag's attributes.
  const found = xml
    .split(/<(?:[\w.-]+:)?document(?=[\s>])/)
    .slice(1)
    .flatMap((segment) => {
      // A document without a subtype counts as '', which for a memoire still leads to
      // `memoire.pdf`.
      const subtype = /^[^>]*\bsubtype=["']([^"']*)/.exec(segment)?.[1]?.trim().toLowerCase() ?? '';
      const contents = segment.matchAll(/<(?:[\w.-]+:)?attachmentContent\b[^>]*>([^<]*)/g);
      return [...contents].map(([, base64]) => ({ name: namings[kind].get(subtype), base64: base64! }));
    });
  const originals: CnsOriginal[] = [];
  // An unknown subtype has no name and becomes `document.pdf`. The separate PDF comes last, so
  // that it can be compared with those from the XML.
  for (const { name = 'document.pdf', base64 } of [...found, { base64: String(answer?.pdfBase64 ?? '') }]) {
    // Character references such as `&#13;` have to go first: the decoder would skip their signs
    // but take the digits as data.
    const data = Buffer.from(base64.replace(/&#\w+;/g, ''), 'base64');
    // Skips empty and non-PDF content. Identical bytes are dropped just for an unnamed PDF; named
    // copies stay even when they are equal.
    if (
      data.toString('latin1', 0, 5) !== '%PDF-' ||
      originals.some((other) => other.data.equals(data) && name === 'document.pdf')
    )
      continue;
    let free = name;
    // A second `memoire.pdf` becomes `memoire-2.pdf`, a third `memoire-3.pdf`.
    for (let number = 2; originals.some((other) => other.name === free); number++)
      free = name.replace('.pdf', `-${number}.pdf`);
    originals.push({ name: free, data });
  }
  // Memoires rank 0, `volet-1` to `volet-9` by their digit, and other names 9. Equal ranks keep
  // the order in which they were found.
  const rank = ({ name }: CnsOriginal) =>
    Number(/^volet-(\d)/.exec(name)?.[1] ?? (name.startsWith('memoire') ? 0 : 9));
  return originals.sort((one, other) => rank(one) - rank(other));
}
