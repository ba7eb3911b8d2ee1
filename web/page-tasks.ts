/*
 * Does with browser means what the back end asks of its page: files are saved and chosen through
 * elements that never join the document, and rendering is left to render.ts.
 */
import type { Page } from './page.ts';
import { evaluate, renderImages, renderPdf } from './render.ts';

/** What the page does for the back end, in place of the desktop toolkit. */
export const pageTasks: Omit<Page, 'ready' | 'receive'> = {
  async saveFile(name, bytes) {
    const link = document.createElement('a');
    link.href = URL.createObjectURL(new Blob([bytes as BlobPart]));
    link.download = name;
    link.click();
    // The click only starts the download, so the address has to outlive it for a while. Revoking
    // it at some point frees the bytes.
    setTimeout(() => URL.revokeObjectURL(link.href), 60_000);
  },
  chooseFiles(extensions, many) {
    const input = document.createElement('input');
    input.type = 'file';
    input.multiple = many;
    // pdf and png become ".pdf,.png".
    input.accept = extensions.map((extension) => `.${extension}`).join();
    return new Promise((resolve) => {
      // Closing the dialog counts as choosing no files. Without this the promise would stay open.
      input.oncancel = () => resolve([]);
      input.onchange = () =>
        resolve(
          Promise.all(
            [...input.files!].map(async (file) => ({
              name: file.name,
              bytes: new Uint8Array(await file.arrayBuffer()),
            })),
          ),
        );
      input.click();
    });
  },
  openAddress: (address) => void window.open(address, '_blank', 'noopener'),
  renderPdf,
  renderImages,
  evaluate,
};
