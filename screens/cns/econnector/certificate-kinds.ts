/*
 * Names the two kinds of certificate and picks out the stored ones that need renewal.
 */
import { useAnswer } from '../../data/operations.ts';
import { text } from '../../data/text.ts';

export const certificateKinds = {
  auth: text('alerts.certificateKind.auth', 'Certificat d’authentification'),
  sign: text('alerts.certificateKind.sign', 'Certificat de signature'),
};

/**
 * Gives an empty list until an answer is there, so callers can count or map it at once.
 */
export const useExpiringCertificates = () =>
  useAnswer('econnector-saas-p12-certificates', {}).data?.certificates.filter(
    ({ expired, expiringSoon }) => expired || expiringSoon,
  ) ?? [];
