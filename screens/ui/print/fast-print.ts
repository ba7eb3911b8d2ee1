import { use, useEffect, useState } from 'react';
import { type InputOf, makeRequest, useAction, useAnswer, WindowDoctor } from '../../data/operations.ts';

/** The system's default printer; the browser's own dialog; anything else is a printer's name. */
export const DEFAULT_PRINTER = 'default';
export const SYSTEM_DIALOG = 'system';

export type PrintJob = InputOf<'fast-print'> & { html: string };
export type PrintOptions = Omit<PrintJob, 'html'>;

/** Where a document goes and how often. A chosen printer is also the next document's. */
export function useFastPrint() {
  const config = useAnswer('get-printers-config', {});
  const keep = useAction('set-printers-config');
  const doctor = use(WindowDoctor);
  const [copies, setCopies] = useState(1);
  const [chosen, choose] = useState<string | null>(null);
  const stored = config.data?.regular;
  useEffect(() => choose(null), [stored]);
  const printer = chosen ?? stored ?? DEFAULT_PRINTER;
  return {
    printer,
    setPrinter: (name: string) => {
      choose(name);
      keep.mutate({ regular: name });
    },
    copies,
    setCopies,
    printHtml: (html: string, options: PrintOptions = {}) =>
      printDocument({ html, printerSelection: printer, copies, ...options }, doctor),
  };
}

/** Rejects with the printer's reason. Returns "perhaps" after the system's dialog, which hides its outcome. */
export async function printDocument(
  job: PrintJob,
  doctor: string | undefined,
): Promise<'printed' | 'perhaps'> {
  const { dialog } = await makeRequest('fast-print', job, doctor);
  if (!dialog) return 'printed';
  await printInDialog(dialog.html, dialog.copies);
  return 'perhaps';
}

/** The browser prints only a loaded page, so the document is put into a frame outside the view. */
async function printInDialog(html: string, copies: number): Promise<void> {
  const frame = document.createElement('iframe');
  frame.setAttribute('sandbox', 'allow-same-origin allow-modals');
  frame.style.cssText = 'position:fixed;left:-300mm;width:210mm;height:297mm';
  frame.srcdoc = copies > 1 ? repeated(html, copies) : html;
  document.body.append(frame);
  await new Promise((loaded) => frame.addEventListener('load', loaded, { once: true }));
  await frame.contentDocument?.fonts.ready;
  // During the load event, print() would defer the dialog until after the frame is removed.
  await new Promise((rested) => setTimeout(rested));
  frame.contentWindow?.print();
  frame.remove();
}

/** A page can't preset the dialog's number of copies, so the document holds them all. */
function repeated(html: string, copies: number): string {
  const page = new DOMParser().parseFromString(html, 'text/html');
  const copy = `<div style="position: relative; break-after: page">${page.body.innerHTML}</div>`;
  page.body.innerHTML = copy.repeat(copies);
  return `${page.doctype ? '<!doctype html>' : ''}${page.documentElement.outerHTML}`;
}
