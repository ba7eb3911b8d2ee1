/*
 * Reads a stored file into a DocumentContent, the neutral form from which an answer for a language
 * model is made. readDocumentForAi fills in what the database knows, finds the reader for the
 * file's type in `kinds`, and lays that reader's partial result over the defaults. PDFs, pictures,
 * RTF and HTML go to the `ai-reader` process, while XML and text files are decoded here. A
 * laboratory file gives its values in place of its raw text. Expected refusals and reader failures
 * both end up as a sentence in `problem`.
 */
import { createReadStream } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { labReportText } from '#shared/labs/plain-text.ts';
import { decodeText } from '#shared/text.ts';
import type { DoctorData } from '../../core/database.ts';
import { askProcess } from '../../core/processes/process.ts';
import { readWordDocumentText } from '../../documents/documents.ts';
import { getFileData, readDocument } from '../../files/files.ts';
import { storedLabReport } from '../../labs/labs.ts';
import type { PdfContent, PdfRequest, Picture, readerTasks } from './reader.child.ts';

/** A stored document in a form that a language model reads by itself. */
export interface DocumentContent {
  /** What it is, in a word; "missing" if its bytes are gone. */
  kind: string;
  name: string | null;
  title: string | null;
  date: string | null;
  note: string | null;
  /** The text of a document without pages, and where it comes from. */
  text: string | null;
  textFrom: string | null;
  /** What was recognised in a scan earlier. */
  storedText: string | null;
  /**
   * Null for documents without pages, and for a PDF that could not be opened.
   */
  pageCount: number | null;
  pages: PdfContent['pages'];
  pictures: (Picture & { page: number })[];
  /**
   * Numbers of pages whose picture could not be given; a picture file that is too large has [1]
   * here.
   */
  withoutPicture: number[];
  /** Why it can't be read, as a sentence. */
  problem: string | null;
}

/**
 * Both limits go to the reader with each PDF. What lies beyond them is not lost silently:
 * file-answer.ts compares pageCount with what came back and names the pages left out.
 */
const MOST_PICTURES = 10;
const MOST_TEXT_PAGES = 200;

const reader = askProcess<typeof readerTasks>('ai-reader', {
  timeoutMs: 60_000,
  heapMb: 1024,
  // A model asks for several documents in a row, and the readers take a second to load.
  spareMs: 60_000,
});

type Wanted = Partial<Pick<PdfRequest, 'pictures' | 'skip'>> & {
  /** Reads a lab report's values in place of its printed pages. */
  prefersValues?: boolean;
};

/** Reads a document for a model. The types that nobody reads have a `problem`. */
export async function readDocumentForAi(
  here: DoctorData,
  fileId: number,
  wanted: Wanted = {},
): Promise<DocumentContent> {
  const row = getFileData(here.db, fileId);
  const content: DocumentContent = {
    kind: 'missing',
    name: row?.name ?? null,
    title: row?.title?.trim() || null,
    date: row?.created_at ?? null,
    note: row?.description?.trim() || null,
    ...{ text: null, textFrom: null, storedText: row?.content?.trim() || null },
    ...{ pageCount: null, pages: [], pictures: [], withoutPicture: [] },
    problem: null,
  };
  // A row that doesn't exist and bytes that can't be fetched both give the kind "missing" with
  // `problem` still null, so a caller has to look at `kind` to notice them.
  if (!row) return content;
  // Comes before the file's bytes are fetched, so a printed report is not opened when its values
  // are found. Without values, the ordinary reading follows.
  if (wanted.prefersValues) {
    const values = await readLabValues(here, fileId);
    if (values) return { ...content, ...values };
  }
  // A rejected read becomes a null path. The answer then still carries the name, title, note and
  // stored text from the database.
  const { path, type } = await readDocument(here, fileId).then(
    ({ path, row }) => ({ path, type: row.type }),
    () => ({ path: null, type: '' }),
  );
  if (!path) return content;
  // The comparison is exact, so entries in `types` must be in lower case and without a dot.
  const read = kinds.find(({ types }) => types.includes(type));
  if (!read) return { ...content, kind: 'file', problem: unreadable(row.type) };
  try {
    // The order of the spreads matters: the reader's fields replace the defaults, and fields it
    // leaves out keep them.
    return { ...content, ...(await read.read({ here, fileId, path, type }, content, wanted)) };
  } catch (error) {
    // The message may quote the document.
    console.error(`[ai] a document of type ${type} was not read for the AI:`, (error as Error).name);
    // Kinds without a `problem` of their own, such as RTF, HTML and text files, get the general
    // sentence.
    return { ...content, kind: read.kind, problem: read.problem ?? 'Vuzo could not read this file.' };
  }
}

interface Source {
  here: DoctorData;
  fileId: number;
  path: string;
  type: string;
}

interface Kind {
  kind: string;
  types: readonly string[];
  /** What a reader's failure means. */
  problem?: string;
  /**
   * Returns just the fields it knows. It may report an expected refusal in `problem`, or throw,
   * which readDocumentForAi turns into the kind's sentence.
   */
  read(source: Source, content: DocumentContent, wanted: Wanted): Promise<Partial<DocumentContent>>;
}

const kinds: Kind[] = [
  { kind: 'PDF', types: ['pdf'], read: readPdf },
  {
    kind: 'picture',
    types: ['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'tif', 'tiff'],
    problem: 'This picture cannot be read (it may be damaged, or of a kind Vuzo does not read).',
    async read({ path, type }) {
      const picture = await reader.picture(path, type);
      return picture
        ? { kind: 'picture', pictures: [{ page: 1, ...picture }] }
        : { kind: 'picture', withoutPicture: [1], problem: 'This picture is too large to be given.' };
    },
  },
  {
    kind: 'XML file',
    types: ['xml'],
    // An XML file that holds no laboratory report is given as its own decoded text.
    async read({ here, fileId, path }) {
      const values = await readLabValues(here, fileId);
      return (
        values ?? { kind: 'XML file', text: decodeText(await readFile(path)), textFrom: 'the file itself' }
      );
    },
  },
  {
    kind: 'Word document',
    types: ['doc', 'docx'],
    problem:
      'This Word document cannot be read as text (it may be under a password, damaged, of Word 95, or not a Word document).',
    async read({ path }) {
      const { headers, body, footnotes, textboxes } = await readWordDocumentText(createReadStream(path));
      // Blank parts are dropped before joining, so a document without any text gives an empty
      // string, which sets `problem` below.
      const text = [headers, body, textboxes, footnotes].filter((part) => part.trim()).join('\n\n');
      return {
        kind: 'Word document',
        text,
        problem: text ? null : 'This Word document has no text.',
        textFrom: `the text of the Word document (its layout, tables and pictures are not given${
          text.includes('\ufffc')
            ? '; \ufffc stands for a picture, a comment or a form field without text'
            : ''
        })`,
      };
    },
  },
  {
    kind: 'RTF document',
    types: ['rtf'],
    read: async ({ path }) => ({
      kind: 'RTF document',
      text: await reader.rtf(path),
      textFrom: 'the text of the document',
    }),
  },
  {
    kind: 'HTML page',
    types: ['html', 'htm'],
    read: async ({ path }) => ({
      kind: 'HTML page',
      text: await reader.html(path),
      textFrom: 'the text of the page',
    }),
  },
  {
    kind: 'text file',
    types: ['txt', 'csv', 'md', 'log', 'json', 'hl7'],
    read: async ({ path }) => ({
      kind: 'text file',
      text: decodeText(await readFile(path)),
      textFrom: 'the file itself',
    }),
  },
];

async function readPdf(
  { path }: Source,
  { storedText }: DocumentContent,
  { pictures = 'without text', skip }: Wanted,
): Promise<Partial<DocumentContent>> {
  // Text recognized earlier makes the default request ask for no pictures at all. A caller that
  // sets `pictures` itself still gets what it asked for.
  const isKnownText = storedText !== null;
  const pdf = await reader.pdf(path, {
    mostTextPages: MOST_TEXT_PAGES,
    skip,
    // What was recognised in a scan says more than its picture, and costs less.
    pictures: pictures === 'without text' && isKnownText ? [] : pictures,
    mostPictures: MOST_PICTURES,
  });
  // Taken out here so that it doesn't spread into the DocumentContent below.
  const { isProtected, ...read } = pdf;
  if (isProtected)
    return { kind: 'PDF', problem: 'This PDF is protected by a password: Vuzo cannot read it.' };
  const hasText = read.pages.some(({ text }) => text);
  // Finding nothing counts as a problem just for the default request. A caller that chose its
  // pictures gets the empty result without a sentence.
  const isEmpty = !hasText && !isKnownText && !read.pictures.length && pictures === 'without text';
  const problem =
    read.pageCount === null
      ? 'This PDF cannot be read (it may be damaged).'
      : 'This PDF has no text, its text was not recognized in Vuzo, and it has no page picture that can be given: it cannot be read here.';
  return { kind: hasText ? 'PDF' : 'scanned PDF', ...read, problem: isEmpty ? problem : null };
}

/** Reads the values of a lab result, which a printed report has in a file of its own. */
async function readLabValues({ db, doctor }: DoctorData, fileId: number) {
  // Looks at the file itself and at the files under it, so the id of a printed PDF leads to its
  // XML. If several match, the lowest id wins.
  const id = db.value<number>`SELECT id FROM files
    WHERE (id = ${fileId} OR parent_id = ${fileId}) AND lower(type) = 'xml' ORDER BY id LIMIT 1`;
  const report = id ? await storedLabReport(doctor, getFileData(db, id)!) : null;
  // A report without sections counts as none, so that callers fall back to the document's ordinary
  // content.
  if (!report?.sections.length) return null;
  return {
    kind: 'lab results',
    text: labReportText(report),
    textFrom: 'the laboratory file: values, units, reference ranges and marks as the laboratory sent them',
  };
}

/**
 * Leading dots are removed and one is put back, so "DCM" and ".DCM" both read as ".dcm".
 */
const unreadable = (type: string | null): string =>
  `Vuzo cannot give the content of this kind of file (${type ? `.${type.toLowerCase().replace(/^\.+/, '')}` : 'no type'}) to the AI: only PDF, pictures, laboratory results, Word, RTF, HTML and text files.`;
