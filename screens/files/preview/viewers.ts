import type { DocumentViewer } from './viewer.ts';

export const imageTypes = ['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'avif', 'svg'];

/** The first viewer that fits shows the document. */
export const viewers: readonly DocumentViewer[] = [
  { types: ['pdf'], load: async () => (await import('./pdf-view.tsx')).PdfView },
  { types: ['tif', 'tiff'], load: async () => (await import('./tiff-view.tsx')).TiffView },
  { types: ['dcm'], load: async () => (await import('./dicom/dicom-view.tsx')).DicomView },
  { types: imageTypes, load: async () => (await import('./image-view.tsx')).ImageView },
  {
    types: ['docx', 'doc', 'xml'],
    matches: (start, type) => type !== 'xml' || start.includes('/office/2006/xmlPackage'),
    load: async () => (await import('./word-view.tsx')).WordDocumentView,
  },
  { types: ['xml'], load: async () => (await import('./lab-view.tsx')).LabView },
  {
    // Markup is shown as its source, so it never runs.
    types: ['txt', 'csv', 'log', 'md', 'json', 'hl7', 'html', 'htm'],
    load: async () => (await import('./text-view.tsx')).TextView,
  },
];

/** A file without a type is an XML file if its name says so, and else a PDF. */
export const effectiveType = (type: string | null | undefined, name: string | null | undefined): string =>
  type?.trim().toLowerCase().replace(/^\./, '') || (/\.xml$/i.test(name ?? '') ? 'xml' : 'pdf');
