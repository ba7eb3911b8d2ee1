/*
 * Declares what this feature adds to the program: pages, extensions to the screens of other
 * features, and texts for refusals. Screens sit behind `load` functions with dynamic imports, so
 * their modules are fetched only when one of these is called. The lists from the eConnector and
 * the documents are spread in beside the feature's own entries.
 */
import { IconReportMedical } from '@tabler/icons-react';
import { directPaymentSteps, earlierPaymentCheck } from '../billing/entry/payment/direct-payment-point.ts';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { useIsPhysician } from '../doctors/is-physician.ts';
import { certificateDialogs } from '../prescriptions/extension-points.ts';
import { alerts } from '../settings/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { documentExtensions } from './documents/extensions.ts';
import { documentRefusals } from './documents/refusals.ts';
import { certificatesAlert, econnectorPages, econnectorRefusals } from './econnector/manifest.ts';

/**
 * The keys under `refusals` are the codes that a `Refusal` carries, so renaming one here cuts it
 * off from its text. The feature's own entries come after the spread ones and win if a code occurs
 * twice. The text for `cns_matricule_mismatch` has places for `m1` and `m2`, so whoever shows it
 * must supply values under these names.
 */
export const cns = defineFeature({
  pages: [
    ...econnectorPages,
    {
      path: '/misc/cns-exchange-report',
      title: text('cnsReport.title', 'Rapport CIT CNS'),
      icon: IconReportMedical,
      group: hubGroups.record,
      about: text('cnsReport.about', 'Les certificats transmis à la CNS'),
      under: '/misc',
      needs: 'patients.profile',
      useIsListed: useIsPhysician,
      // The named export is picked out here, since `load` resolves to the component itself and not
      // to its module.
      load: async () => (await import('./exchange-report-page.tsx')).CnsExchangeReportPage,
    },
    {
      path: '/invoices/invoice-pid-step2',
      title: text('invoiceStep1.directPayment', 'Paiement direct'),
      under: '/invoices/invoice-step-1',
      // Both steps of the direct payment resolve to the same component, which therefore has to
      // serve either path.
      load: async () => (await import('./direct-payment/pages.tsx')).DirectPaymentPage,
    },
    {
      path: '/invoices/invoice-pid-step3',
      title: text('invoiceStep1.directPayment', 'Paiement direct'),
      under: '/invoices/invoice-step-1',
      // The module system keeps a loaded module, so going from one step to the other doesn't
      // evaluate it a second time.
      load: async () => (await import('./direct-payment/pages.tsx')).DirectPaymentPage,
    },
  ],
  extensions: [
    certificateDialogs.add({
      load: async () => (await import('./econnector/certificates-dialog.tsx')).CertificatesDialog,
    }),
    certificatesAlert,
    ...documentExtensions,
    directPaymentSteps.add({
      load: async () => (await import('./direct-payment/steps.tsx')).DirectPaymentSteps,
    }),
    earlierPaymentCheck.add({
      load: async () => (await import('./direct-payment/earlier-payment.tsx')).EarlierPaymentCheck,
    }),
    alerts.add({
      // Calls a hook, so it has to be called under the rules for hooks: during rendering and in a
      // stable order. Until the answer is there the count is 0, so no alert is counted too early.
      useCount: () => useAnswer('get-open-direct-payments', {}).data?.length ?? 0,
      // The section with the payments themselves is loaded separately, so the count needs none of
      // its code.
      load: async () => (await import('./direct-payment/open-payments.tsx')).OpenPaymentsSection,
    }),
  ],
  refusals: {
    ...econnectorRefusals,
    ...documentRefusals,
    cns_failed: text('cnsSend.failed', 'L’échange avec la CNS n’a pas abouti.'),
    cns_key_missing: text(
      'cnsSend.keyMissing',
      'Le certificat du médecin n’est pas installé sur l’ordinateur qui garde ses données.',
    ),
    cns_health_id_missing: text('cnsSend.healthIdMissing', 'L’identifiant eSanté du médecin manque.'),
    cns_matricule_mismatch: text(
      'invoicePIDStep2.matriculeMismatch',
      'La CNS a répondu pour le matricule {{m2}} au lieu de {{m1}}. Rien n’a été payé.',
    ),
    direct_payment_open: text(
      'cnsSend.paymentOpen',
      'Un paiement direct de ce patient est déjà en cours ou reste à vérifier.',
    ),
    p12_auth_password: text(
      'p12.authPassword',
      'Le mot de passe du certificat d’authentification est incorrect.',
    ),
    p12_sign_password: text('p12.signPassword', 'Le mot de passe du certificat de signature est incorrect.'),
    p12_not_readable_here: text(
      'p12.notReadableHere',
      'Les certificats de l’eConnector ont été enregistrés sur un autre ordinateur. Chargez-les à nouveau.',
    ),
    direct_payment_made: text(
      'cnsSend.paymentMade',
      'La CNS a déjà payé ces actes. Leur facture est dans l’historique.',
    ),
    cns_deposit_open: text(
      'cnsSend.depositOpen',
      'Ce mémoire est peut-être déjà à la CNS. Vérifiez d’abord sa transmission, depuis l’historique des factures.',
    ),
    cns_send_running: text('cnsSend.running', 'Une transmission à la CNS est déjà en cours.'),
    cns_send_settled: text(
      'cnsSend.settled',
      'Cette transmission a déjà été réglée. Consultez l’historique.',
    ),
    cns_send_accepted: text(
      'cnsSend.accepted',
      'La CNS a reçu et accepté cet envoi : il ne reste qu’à terminer son enregistrement.',
    ),
    cns_sent_already: text('cnsSend.sentAlready', 'Ce document a déjà été transmis à la CNS.'),
  },
});
