/*
 * Registers the backup screens with the shell: their pages, refusal texts, two alerts, two header
 * items and a demo step. The main page sits under '/misc', and the others are built on one shared
 * base that puts them under it. Page and alert components are imported only when their load
 * function is called, while the alert counts run from the hooks here, so a count is known without
 * loading its alert.
 */
import { IconDatabaseExport } from '@tabler/icons-react';
import { useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { alerts } from '../settings/extension-points.ts';
import { useInstallation, usePermission } from '../shell/context.ts';
import { demoSteps, headerItems } from '../shell/extension-points.ts';
import { defineFeature } from '../shell/feature.ts';
import { holdsData } from '../shell/page.ts';
import { hubGroups } from '../shell/pages/hub-groups.ts';
import { useOlderCopy } from './older-copy.ts';
import { refusals } from './refusals.ts';

const title = text('miscPage.backups', 'Sauvegardes');
/**
 * Spread first into each page below '/settings/backups', so a field written after it in the page
 * would win.
 */
const subPage = { under: '/settings/backups', needs: 'settings.access' } as const;

/**
 * Several troubles still count as one: with lacksDrive and isFailing both true, the OR gives true
 * and Number gives 1.
 */
function useAlertCount(): number {
  const { doctor, doctors } = useInstallation();
  // With no open doctor, or a demo doctor, nothing matches and the question is never sent, so the
  // count stays 0.
  const enabled = doctors.some((each) => each.codePrestataire === doctor && !each.isDemo);
  // Asks again every 300,000 ms, which is five minutes.
  const { data, error } = useAnswer('get-backup-alerts', {}, { enabled, refetchInterval: 300_000 });
  // Until the first answer all four flags are undefined, which counts as 0. A later failure keeps
  // the earlier data, so the flags still decide then.
  const { lacksDrive, isFailing, isDiskSilent, isPhraseUnseen } = data ?? {};
  // Read before the early return below, because hooks must run in the same order on every render.
  const mayOpenSettings = usePermission('settings.access');
  // Not to know is no sign that all is well.
  if (error && !data) return 1;
  // Anybody can plug in a drive or tell the doctor, but not note the phrase.
  return Number(!!(lacksDrive || isFailing || isDiskSilent || (mayOpenSettings && isPhraseUnseen)));
}

export const backup = defineFeature({
  pages: [
    {
      path: '/settings/backups',
      title,
      icon: IconDatabaseExport,
      group: hubGroups.practice,
      about: text('backup.about', 'Où vos données sont copiées, et depuis quand'),
      under: '/misc',
      needs: 'settings.access',
      order: 185,
      load: async () => (await import('./backups-page.tsx')).BackupsPage,
    },
    {
      ...subPage,
      path: '/settings/local-backups',
      title: text('miscPage.localBackups', 'Sauvegardes locales'),
      load: async () => (await import('./local-backups-page.tsx')).LocalBackupsSettingsPage,
    },
    {
      ...subPage,
      path: '/settings/backup-v2',
      title: text('backupV2.title', 'Sauvegarde à distance'),
      load: async () => (await import('./remote-backup-pages.tsx')).RemoteBackupPage,
    },
    {
      ...subPage,
      path: '/settings/backup',
      title: text('backup.title', 'Sauvegarde à distance par mot de passe'),
      // Shares a module with the page above, so the export name picks the component.
      load: async () => (await import('./remote-backup-pages.tsx')).BackupSettingsPage,
    },
    {
      ...subPage,
      path: '/settings/restore-from-backup',
      title: text('restoreFromSeed.title', 'Restaurer une sauvegarde'),
      atStart: { offer: text('restoreFromSeed.offer', 'Avec la phrase de récupération d’un médecin.') },
      shownTo: holdsData,
      load: async () => (await import('./restore-page.tsx')).RestoreFromSeedPage,
    },
  ],
  refusals,
  extensions: [
    alerts.add({
      order: 20,
      useCount: useAlertCount,
      load: async () => (await import('./backup-alert.tsx')).BackupAlert,
    }),
    alerts.add({
      order: 5,
      // One copy is one alert: an object gives 1, null gives 0.
      useCount: () => Number(!!useOlderCopy()),
      load: async () => (await import('./older-copy-alert.tsx')).OlderCopyAlert,
    }),
    headerItems.add({
      load: async () => (await import('./database-notice.tsx')).DatabaseNotice,
    }),
    headerItems.add({
      load: async () => (await import('./files-restore-indicator.tsx')).FilesRestoreIndicator,
    }),
    demoSteps.add({ step: 'backups', label: title }),
  ],
});
