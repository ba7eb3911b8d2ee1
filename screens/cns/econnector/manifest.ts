/*
 * Describes the eConnector's pages, its alert and its refusal texts to the rest of the program.
 * Pages and alert name their component through a `load` function with a dynamic import, so that
 * code is fetched only when `load` is called. The alert is added as soon as this module is
 * evaluated, while pages and refusals are plain exports. The hook that counts certificates comes
 * from a small module of its own, which keeps the certificates page out of this static import.
 */
import { IconCertificate, IconPlugConnected, IconServerCog } from '@tabler/icons-react';
import { useHasDirectPayment } from '../../billing/entry/payment/has-direct-payment.ts';
import { text } from '../../data/text.ts';
import { alerts } from '../../settings/extension-points.ts';
import { hubGroups } from '../../shell/pages/hub-groups.ts';
import { useExpiringCertificates } from './certificate-kinds.ts';

/**
 * Shared by the three pages about sending for one doctor. It is spread first in each entry, so
 * that an entry can replace a field. `under` repeats the path of the hub page below, and the two
 * must change together.
 */
const setting = {
  under: '/misc/econnector',
  needs: 'settings.access',
  group: hubGroups.billing,
  useIsListed: useHasDirectPayment,
} as const;

/**
 * The hub replaces `under` with `/misc`, as it would otherwise lie beneath itself. The two
 * settings pages keep the shared value and so lie beneath the hub.
 */
export const econnectorPages = [
  {
    ...setting,
    path: '/misc/econnector',
    title: text('miscPage.econnector', 'eConnector'),
    about: text('about.econnector', 'La liaison avec la CNS'),
    icon: IconPlugConnected,
    under: '/misc',
    isHub: true as const,
    order: 140,
    // The hub has no component of its own here; it uses the general hub page.
    load: async () => (await import('../../shell/pages/hub-page.tsx')).HubPage,
  },
  {
    ...setting,
    path: '/settings/econnector-certificates',
    title: text('miscPage.econnectorCertificates', 'Certificats de l’eConnector'),
    about: text('about.econnectorCertificates', 'Leur validité et leur renouvellement'),
    icon: IconCertificate,
    order: 141,
    // `load` has to resolve to the component itself, so the named export is taken from the module.
    load: async () => (await import('./certificates-page.tsx')).EconnectorCertificatesPage,
  },
  {
    ...setting,
    path: '/settings/econnector-saas',
    title: text('miscPage.econnectorSaas', 'eConnector SaaS'),
    about: text('about.econnectorSaas', 'Mode d’envoi, version et journal'),
    icon: IconServerCog,
    order: 142,
    // The same module exports `Runtime`, which the practice page uses too.
    load: async () => (await import('./runtime-page.tsx')).EconnectorSaasSettingsPage,
  },
  {
    path: '/practice/econnector-native',
    title: text('econnectorNative.tileTitle', 'eConnector sans Docker'),
    about: text('about.econnectorNative', 'Le programme qui envoie à la CNS, pour chaque médecin'),
    icon: IconServerCog,
    group: hubGroups.practice,
    under: '/practice',
    needs: 'settings.access' as const,
    atStart: { hasData: true as const },
    order: 165,
    // This entry doesn't spread `setting`, so it has no `useIsListed`: its listing isn't tied to
    // direct payment as that of the other three is.
    load: async () => (await import('./practice-page.tsx')).PracticeEconnectorPage,
  },
];

export const certificatesAlert = alerts.add({
  order: 50,
  // Counts the alert, not the certificates: with two to renew it gives min(2, 1) = 1, with none 0.
  // The one alert then lists them all.
  useCount: () => Math.min(useExpiringCertificates().length, 1),
  load: async () => (await import('./certificates-page.tsx')).ExpiringCertificatesAlert,
});

/**
 * The keys are refusal codes and must match them exactly, case included: `DOCKER_NOT_RUNNING` and
 * `docker_not_running` are two entries with different texts. `{{reason}}` and `{{version}}` have
 * to be filled with values when the text is shown. Some translation keys, such as
 * `econnectorSaasSettings.errorInvalid`, are used again in the runtime page with the same French
 * text, so change both places together.
 */
export const econnectorRefusals = {
  DOCKER_NOT_RUNNING: text('econnector.notRunning', 'L’eConnector n’est pas en marche. Rien n’a été envoyé.'),
  docker_failed: text(
    'econnectorSaasDockerModal.dockerInstallFailed',
    'Docker n’a pas pu être installé. Téléchargez-le et installez-le vous-même.',
  ),
  docker_not_running: text('econnector.noDocker', 'Docker n’est pas installé ou n’est pas démarré.'),
  econnector_activation_refused: text(
    'econnector.activationRefused',
    'L’activation a été refusée. Vérifiez le code.',
  ),
  econnector_certificates_missing: text(
    'econnector.noCertificates',
    'Enregistrez d’abord les certificats de l’eConnector.',
  ),
  econnector_command_failed: text(
    'econnector.commandFailed',
    'La préparation de l’eConnector a échoué : {{reason}}',
  ),
  econnector_download_damaged: text(
    'econnector.downloadDamaged',
    'Le fichier téléchargé n’est pas celui qui a été publié. Il n’a pas été installé.',
  ),
  econnector_download_failed: text('econnector.downloadFailed', 'Le téléchargement a été interrompu.'),
  econnector_not_started: text(
    'econnector.notStarted',
    'L’eConnector n’a pas démarré. Son journal est dans les réglages, sous « eConnector SaaS ».',
  ),
  econnector_sign_in_failed: text('esanteAuth.failed', 'La connexion à eSanté n’a pas abouti.'),
  econnector_signed_out: text(
    'esanteAuth.signedOut',
    'La connexion eSanté a expiré. Rien n’a été envoyé : réessayez pour vous reconnecter.',
  ),
  econnector_version_invalid: text(
    'econnectorSaasSettings.errorInvalid',
    'Une version s’écrit par exemple 1.2.0.',
  ),
  econnector_version_not_found: text(
    'econnectorSaasSettings.errorNotFound',
    'La version {{version}} n’est pas publiée.',
  ),
  econnector_windows_only: text('econnector.windowsOnly', 'Cette étape n’existe que sous Windows.'),
  load_silent: text(
    'econnectorSaasDockerModal.loadSilent',
    'Docker ne répond plus. Redémarrez-le, puis réessayez.',
  ),
  uac_declined: text(
    'econnectorSaasDockerModal.uacDeclined',
    'Windows demandait une autorisation, qui a été refusée. Rien n’a changé.',
  ),
  unsupported_build: text(
    'econnectorSaasDockerModal.windowsOldBuild',
    'Cette version de Windows est trop ancienne pour Docker. Mettez Windows à jour, ou continuez sans Docker.',
  ),
  virtualization_disabled: text(
    'econnectorSaasDockerModal.virtualizationDisabled',
    'La virtualisation est désactivée sur cet ordinateur. Elle s’active dans son BIOS ; vous pouvez aussi continuer sans Docker.',
  ),
  wsl_failed: text(
    'econnectorSaasDockerModal.wslFailed',
    'Windows n’a pas pu activer WSL. Redémarrez l’ordinateur, puis réessayez.',
  ),
};
