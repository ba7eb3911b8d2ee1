/*
 * Draws the update as one entry of the rail, in the shape that fits the state from useUpdate. The
 * states are tested in turn with early returns: nothing when idle, a retry button after a failure,
 * the install button when ready, and otherwise a spinner or a progress ring. The order matters,
 * because the last branches read fields that the earlier states need not have.
 */
import { Loader, RingProgress, UnstyledButton } from '@mantine/core';
import { IconAlertTriangle, IconDownload } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';
import classes from '../shell/rail.module.css';
import { failureHints, failureTitles } from './failures.ts';
import { useUpdate } from './use-update.ts';

/** The update on the rail: its progress, then the button that installs it. */
export function NavbarUpdateSlot({ isDoctorListOpen }: { isDoctorListOpen?: boolean }) {
  const { t } = useTranslation();
  // Has to run before the first return, as React needs the same hooks on each render.
  const { state, isRetrying, install, retry } = useUpdate({ isDoctorListOpen });
  if (state.status === 'idle') return null;
  if (state.status === 'failed') {
    const { kind, reason } = state.failure;
    // Title and hint become one sentence pair for the tooltip and for screen readers, for example
    // "La mise à jour est arrivée endommagée. Le fichier n’a pas la taille annoncée…".
    const description = [failureTitles[kind], failureHints[reason]]
      .map(({ key, french }) => t(key, french))
      .join('. ');
    return (
      <UnstyledButton
        className={classes.entry}
        data-testid="navbar-update"
        title={description}
        aria-description={description}
        disabled={isRetrying}
        onClick={retry}
      >
        <IconAlertTriangle size={22} stroke={1.6} />
        <span>{t('alerts.navFailed', 'Mise à jour')}</span>
        <span className={classes.caption}>{t('ui.retry', 'Réessayer')}</span>
      </UnstyledButton>
    );
  }
  if (state.status === 'ready' || state.status === 'installing') {
    // Ready and installing share one button, which is disabled once the installation runs.
    const isInstalling = state.status === 'installing';
    return (
      <UnstyledButton
        className={classes.entry}
        data-testid="navbar-update"
        aria-description={t('alerts.updateVerifiedVersion', 'La version {{version}} est vérifiée.', {
          version: state.version,
        })}
        disabled={isInstalling}
        onClick={install}
      >
        {isInstalling ? <Loader size={22} color="currentcolor" /> : <IconDownload size={22} stroke={1.6} />}
        <span>
          {isInstalling ? t('alerts.navInstalling', 'Installation') : t('alerts.navUpdate', 'Mettre à jour')}
        </span>
      </UnstyledButton>
    );
  }
  // Only downloading and verifying are left here. A download at 100 counts as verifying, so the
  // ring below ends at 99 and the entry doesn't stand still at a full circle.
  if (state.status === 'verifying' || state.progress >= 100) {
    return (
      <div
        className={classes.entry}
        role="status"
        aria-label={t('alerts.verifyingUpdate', 'Vérification de la mise à jour…')}
      >
        <Loader size={22} color="currentcolor" />
        <span>{t('alerts.navVerifying', 'Vérification')}</span>
      </div>
    );
  }
  return (
    <div
      className={classes.entry}
      role="progressbar"
      aria-label={t('alerts.downloadingUpdate', 'Téléchargement de la mise à jour…')}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={state.progress}
    >
      <RingProgress size={28} thickness={3} sections={[{ value: state.progress, color: 'currentcolor' }]} />
      <span>{state.progress} %</span>
    </div>
  );
}
