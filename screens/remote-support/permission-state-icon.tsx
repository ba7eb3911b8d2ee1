/*
 * Draws the state of one permission as a spinner, a dash, a check or a cross.
 */
import { Loader } from '@mantine/core';
import { IconCheck, IconMinus, IconX } from '@tabler/icons-react';
import { useTranslation } from 'react-i18next';

export function PermissionStateIcon({ state }: { state: 'ok' | 'missing' | 'pending' | 'na' }) {
  const { t } = useTranslation();
  if (state === 'pending') return <Loader size="xs" />;
  // Hidden from screen readers, whereas the check and the cross carry a label.
  if (state === 'na') return <IconMinus size={18} color="var(--mantine-color-dimmed)" aria-hidden />;
  // `pending` and `na` have returned by now, so the cross stands for `missing` alone.
  return state === 'ok' ? (
    <IconCheck
      size={18}
      color="var(--mantine-color-green-7)"
      aria-label={t('remoteDesktop.onboarding.granted', 'Accordé')}
    />
  ) : (
    <IconX
      size={18}
      color="var(--mantine-color-red-7)"
      aria-label={t('remoteDesktop.onboarding.required', 'Nécessaire')}
    />
  );
}
