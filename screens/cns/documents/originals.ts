/*
 * Loads the PDFs that the CNS returned for a memoire or certificate, draws their pages as images
 * and builds papers that can be printed and saved. Every paper starts from loadCnsOriginalPages,
 * which lists a document's files, draws them through a cache and answers a failure with an empty
 * list. Batches and certificates fill the gaps with our own pages, while a single memoire without
 * originals gives no replacement. Printing uses the drawn images, but saving uses the PDFs as they
 * were fetched.
 */
import i18next from 'i18next';
import { originalNameOf } from '#shared/cns/certificates.ts';
import { html } from '#shared/documents/html.ts';
import { defaultCertificateCopies } from '#shared/documents/pages/context.ts';
import { isRevoked, markCancelled, renderRecord } from '#shared/documents/pages/render.ts';
import { joinPages, type PrintedDocument, printable } from '#shared/documents/print.ts';
import { originalIdOf } from '../../billing/history/original-id.ts';
import type { MemoireBatch } from '../../billing/memoire-points.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { fetchAnswer, fileUrl, makeRequest, queryClient, upload } from '../../data/operations.ts';
import type { CertificateSendingProps } from '../../documents/transmission-points.ts';
import { downloadPdf, pdfOf } from '../../ui/print/pdf-download.ts';
import type { Paper, Replacement } from '../../ui/print/replacement-paper.ts';

/** A4 at 200 dots per inch, which keeps the 2D code readable. */
const PAGE_PIXELS = 1654;

/** The CNS's own pages of a deposited memoire, if it returned any. */
export async function memoireOriginals(documentId: string, fileName: string, doctor?: string): Replacement {
  const originals = await loadCnsOriginalPages('memoire', documentId, doctor);
  // Also the case after a failed load, which has already been reported to the user.
  if (!originals.length) return undefined;
  return {
    html: printable(...originals),
    fileName,
    savePdf: () => savePdfs(memoireFiles(originals, fileName), doctor),
  };
}

/**
 * The first file keeps the plain name: three originals of Facture_12 become Facture_12,
 * Facture_12-2 and Facture_12-3.
 */
const memoireFiles = (originals: readonly Original[], fileName: string): NamedPdf[] =>
  originals.map(({ pdf }, at) => ({ fileName: at ? `${fileName}-${at + 1}` : fileName, pdf }));

/** Each original is saved as a PDF of its own, and our own memoires together as one. */
export async function batchWithOriginals({ memoires, fileName, doctor }: MemoireBatch): Promise<Paper> {
  const pages: string[] = [];
  const files: NamedPdf[] = [];
  const own: string[] = [];
  // One memoire after another, so the printed pages keep the order of the batch.
  for (const { row, fileName: name } of memoires) {
    const documentId = originalIdOf(row);
    const originals = documentId ? await loadCnsOriginalPages('memoire', documentId, doctor) : [];
    files.push(...memoireFiles(originals, name));
    const page = originals.length
      ? printable(...originals)
      : await fetchAnswer('get-printed-invoices', { ids: [row.invoice_id!] }, doctor);
    if (!originals.length) own.push(page);
    pages.push(page);
  }
  return {
    html: joinPages(pages),
    fileName,
    async savePdf() {
      // Of three memoires where one has a single original, two files are saved: that original
      // under its memoire's name, and the other two together under the batch's name. Our own PDF
      // is made only when the user saves.
      const rest = own.length ? [{ fileName, pdf: await pdfOf(joinPages(own)) }] : [];
      await savePdfs([...files, ...rest], doctor);
    },
  };
}

/** A sent certificate's chosen copies, in order: the CNS's pages where it has them, and ours for the others. */
export async function certificateOriginals(
  documentId: string,
  {
    kind,
    row,
    context,
    choices,
    fileName,
  }: Pick<CertificateSendingProps, 'kind' | 'row' | 'context' | 'choices' | 'fileName'>,
  doctor?: string,
): Replacement {
  const originals = await loadCnsOriginalPages('certificate', documentId, doctor);
  // The order is that of the default copies, not of the choices. Without a `copies` choice all of
  // them are kept; an empty choice keeps none, and the function then returns undefined.
  const copies = defaultCertificateCopies.filter((copy) => choices.copies?.includes(copy) ?? true);
  // A title is the name under which the CNS's file was listed, which is why it can be matched to a
  // copy's number.
  const originalOf = (copy: number) => originals.find(({ title }) => title === originalNameOf(copy));
  if (!copies.some(originalOf)) return undefined;
  const render = (own: typeof copies) => renderRecord(kind, row, { ...context, copies: own });
  const nameOf = (...numbers: number[]) => `${fileName} - Volet ${numbers.join(', ')}`;
  const cancelled = isRevoked(row);
  const pageOf = async (copy: (typeof copies)[number]) => {
    const original = originalOf(copy);
    if (!original) return render([copy]);
    // Marks a new object, because the original is held in the query cache and would otherwise stay
    // marked for later uses.
    return cancelled ? { ...original, sheets: original.sheets.map(markCancelled) } : original;
  };
  const pages = printable(...(await Promise.all(copies.map(pageOf))));
  // The archived PDFs stay as the CNS signed them, and don't say that it has cancelled them.
  if (cancelled) return { html: pages, fileName };
  return {
    html: pages,
    fileName,
    async savePdf() {
      const own = copies.filter((copy) => !originalOf(copy));
      const files = copies.flatMap((copy) => {
        const original = originalOf(copy);
        return original ? { fileName: nameOf(copy), pdf: original.pdf } : [];
      });
      // Our own copies share one PDF, placed first. If copies 1, 2 and 3 are chosen and the CNS
      // has 1 and 2, the names end in "Volet 3", "Volet 1" and "Volet 2".
      if (own.length)
        files.unshift({ fileName: nameOf(...own), pdf: await pdfOf(printable(await render(own))) });
      await savePdfs(files, doctor);
    },
  };
}

interface NamedPdf {
  fileName: string;
  pdf: Blob;
}

/** A browser lets a page save one file at a time, so several go into a folder. */
async function savePdfs(files: NamedPdf[], doctor?: string): Promise<void> {
  const download = () => files.map(({ fileName, pdf }) => downloadPdf(pdf, fileName));
  if (files.length < 2) return void download();
  try {
    const saved = await upload(
      'save-cns-original-pdfs',
      { documents: files.map(({ fileName, pdf }) => ({ fileName, size: pdf.size })) },
      files.map(({ pdf }) => pdf),
      { doctor },
    );
    // Without success there is neither a message nor a download.
    if (saved.success) notifySuccess(i18next.t('cnsOriginals.saved', 'Les PDF sont enregistrés.'));
  } catch (error) {
    // A refusal goes on to the caller; other errors fall back to separate downloads.
    if (error instanceof Refusal) throw error;
    // A computer without a desktop has no dialog for folders.
    download();
  }
}

type Original = PrintedDocument & { pdf: Blob };

/** Draws each PDF of a document, titled by its name. After a failure, which it reports, there are none. */
async function loadCnsOriginalPages(
  kind: 'memoire' | 'certificate',
  documentId: string,
  doctor?: string,
): Promise<Original[]> {
  try {
    const found = await makeRequest('find-cns-originals', { documentId }, doctor);
    const drawn = found?.names.map((name) => {
      const url = fileUrl(`read-cns-${kind}-original`, { documentId, name }, doctor);
      // A drawn PDF never goes stale, so printing again while it is cached neither fetches nor
      // draws it anew.
      return queryClient.fetchQuery({
        queryKey: ['cns-original', { documentId, name }, doctor ?? null],
        queryFn: () => draw(url, name),
        staleTime: Infinity,
      });
    });
    // One failing PDF rejects them all, so callers get the complete set or nothing, not a document
    // with pages missing.
    return await Promise.all(drawn ?? []);
  } catch (error) {
    console.error('Error showing the CNS originals:', error);
    notifyWarning(
      i18next.t(
        'cnsOriginals.loadError',
        'L’original de la CNS n’a pas pu être affiché. Les pages de Vuzo le remplacent.',
      ),
    );
    return [];
  }
}

async function draw(url: string, title: string): Promise<Original> {
  const [response, { openPdf, drawPage }] = await Promise.all([
    fetch(url),
    import('../../files/preview/pdf.ts'),
  ]);
  // `fetch` doesn't reject on an HTTP error status, so without this test an error page would be
  // opened as a PDF.
  if (!response.ok) throw new Error(`HTTP ${response.status}`);
  // The blob is kept for saving; openPdf gets a buffer of its own read from it.
  const pdf = await response.blob();
  const task = openPdf(await pdf.arrayBuffer());
  try {
    const document = await task.promise;
    const sheets = [];
    // Page numbers start at 1, and drawing them in turn keeps the sheets in order.
    for (let number = 1; number <= document.numPages; number++) {
      const image = (await drawPage(await document.getPage(number), PAGE_PIXELS)).toDataURL();
      sheets.push(
        html`<img class="cns-original-page" alt="" src="${image}" style="display:block;width:210mm;height:297mm;object-fit:contain">`,
      );
    }
    return { title, sheets, pdf };
  } finally {
    // Runs after a failure too. The finished sheets are data URLs and no longer need the open
    // document.
    void task.destroy();
  }
}
