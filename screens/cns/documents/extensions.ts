/*
 * Registers the CNS document features at extension points owned by billing, documents and the
 * shell. Apart from the demo step, the entries import their modules inside functions, so loading
 * this list doesn't load the components or the code that handles PDFs.
 */
import { memoireCancelling, memoireOriginals, memoireSending } from '../../billing/memoire-points.ts';
import { text } from '../../data/text.ts';
import { certificateDialogs, certificateSending } from '../../documents/transmission-points.ts';
import { demoSteps } from '../../shell/extension-points.ts';

export const documentExtensions = [
  demoSteps.add({ step: 'cns', label: text('demo.cns', 'La liaison avec la CNS') }),
  memoireSending.add({ load: async () => (await import('./memoire-sending.tsx')).MemoireSending }),
  memoireOriginals.add(async (batch) => (await import('./originals.ts')).batchWithOriginals(batch)),
  memoireCancelling.add({
    load: async () => (await import('./cancel-memoires-modal.tsx')).CancelMemoiresModal,
  }),
  certificateSending.add({
    load: async () => (await import('./certificate-sending.tsx')).CertificateSending,
  }),
  certificateDialogs.add({ load: async () => (await import('./certificate-dialogs.tsx')).CertificateDialog }),
];
