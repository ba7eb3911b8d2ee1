import { memoireCancelling, memoireSending } from '../../billing/memoire-points.ts';
import { certificateDialogs, certificateSending } from '../../documents/transmission-points.ts';

export const documentExtensions = [
  memoireSending.add({ load: async () => (await import('./memoire-sending.tsx')).MemoireSending }),
  memoireCancelling.add({
    load: async () => (await import('./cancel-memoires-modal.tsx')).CancelMemoiresModal,
  }),
  certificateSending.add({
    load: async () => (await import('./certificate-sending.tsx')).CertificateSending,
  }),
  certificateDialogs.add({ load: async () => (await import('./certificate-dialogs.tsx')).CertificateDialog }),
];
