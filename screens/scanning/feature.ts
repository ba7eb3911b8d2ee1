/*
 * Declares what scanning adds to the rest of the program: a settings page, the texts for refusals
 * of the scanner and of text recognition, and buttons for places that other screens leave open.
 * The page and the buttons are named here only through dynamic imports, so their code is fetched
 * when `load` is called and not when the features are registered.
 */
import { IconPrinter } from '@tabler/icons-react';
import { text } from '../data/text.ts';
import { imageSources, incomingPageActions, textRecognizers } from '../files/extension-points.ts';
import { historyTools } from '../record/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';

/**
 * A function and not a promise, so that nothing is fetched yet. Three extensions below share it,
 * and as a module is evaluated only once, they get the same instance.
 */
const buttons = () => import('./scan-buttons.tsx');

/**
 * The keys of `refusals` are matched as they stand, including the one that is a whole sentence, so
 * they can't be reworded here alone. `ocr_agreement` is also the code that `useOcr` tests for, and
 * the settings page asks for the text of `scanner_unsupported` by its key.
 */
export const scanning = defineFeature({
  pages: [
    {
      path: '/settings/printer-scanner',
      title: text('miscPage.printerScanner', 'Imprimante & scanner'),
      about: text('about.printerScanner', 'Leurs réglages sur ce poste'),
      icon: IconPrinter,
      group: hubGroups.program,
      under: '/misc',
      order: 905,
      // Resolves to the component itself and not to the module, as the `load` of each extension
      // does.
      load: async () => (await import('./printer-scanner-page.tsx')).PrinterScannerSettingsPage,
    },
  ],
  refusals: {
    scanner_unsupported: text(
      'scannerModal.errors.unsupported',
      'Le scanner ne fonctionne que sous Windows et macOS.',
    ),
    scanner_busy: text('scannerModal.errors.busy', 'Un autre scan est en cours sur ce poste.'),
    scanner_no_device: text(
      'scannerModal.errors.noDevice',
      'Aucun scanner n’est détecté. Vérifiez qu’il est branché et allumé.',
    ),
    scanner_timeout: text('scannerModal.errors.timeout', 'Le scanner n’a pas répondu à temps.'),
    scanner_feeder_empty: text('scannerModal.errors.feederEmpty', 'Le chargeur est vide.'),
    scanner_feeder_unavailable: text(
      'scannerModal.errors.feederUnavailable',
      'Ce scanner n’a pas de chargeur. Choisissez la vitre.',
    ),
    scanner_failed: text('scannerModal.errors.generic', 'Le scan a échoué.'),
    scan_page_unreadable: text('scannerModal.errors.page', 'La page {{page}} est illisible.'),
    'No scanned images to recognize': text('scannerModal.errors.noPages', 'Scannez d’abord une page.'),
    ocr_agreement: text('ocr.errors.agreementNotAccepted', 'Le médecin n’a pas accepté l’accord OCR.'),
    ocr_daily_limit: text(
      'ocr.errors.dailyLimit',
      'La limite de reconnaissances du jour est atteinte. Réessayez demain.',
    ),
    ocr_network_limit: text(
      'ocr.errors.networkLimit',
      'La limite de reconnaissances de ce réseau est atteinte.',
    ),
    ocr_unreachable: text('ocr.errors.unreachable', 'Le service de reconnaissance ne répond pas.'),
    ocr_file_type: text(
      'ocr.errors.fileType',
      'Seul le texte d’un PDF, d’un JPEG ou d’un PNG peut être reconnu.',
    ),
    ocr_too_large: text('ocr.errors.tooLarge', 'Ce document est trop volumineux pour la reconnaissance.'),
    ocr_failed: text('ocr.errors.failed', 'La reconnaissance du texte a échoué.'),
  },
  extensions: [
    historyTools.add({ load: async () => (await buttons()).RecordScanButton }),
    incomingPageActions.add({ load: async () => (await buttons()).StandaloneScanButton }),
    imageSources.add({ load: async () => (await buttons()).ImageScanButton }),
    textRecognizers.add({ load: async () => (await import('./ocr.tsx')).FileOcrButton }),
  ],
});
