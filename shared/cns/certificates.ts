/** The record documents that are deposited at the CNS, with their document type there and their name in requests. */
export const certificateKinds = {
  certTravail: { type: 'DMCMAL', certificateType: 'certificate-travail' },
  certFamiliales: { type: 'DMCRF', certificateType: 'certificate-familiales' },
  certMaternite: { type: 'DMCMAT', certificateType: 'certificate-maternite' },
} as const;
export type CertificateKind = keyof typeof certificateKinds;

export const isCertificateKind = (kind: string): kind is CertificateKind =>
  Object.hasOwn(certificateKinds, kind);

/** The name of a certificate's copy ("volet") among the CNS's originals. Stored archives rely on it. */
export const originalNameOf = (copy: number): string => `volet-${copy}.pdf`;
