import { Text } from '@mantine/core';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useDelayElapsed } from '../../../ui/pages/delay-elapsed.ts';

interface Props {
  isAsked: boolean;
  onAnswered(): void;
  onStop(): void;
}

/**
 * Rendered while the payment waits for the official distance. Any key or click ends the wait, or the payment would open
 * while the user types the kilometres.
 */
export function AwaitedDistance({ isAsked, onAnswered, onStop }: Props) {
  const { t } = useTranslation();
  useEffect(() => {
    const acts = ['keydown', 'pointerdown'];
    for (const act of acts) window.addEventListener(act, onStop, true);
    return () => {
      for (const act of acts) window.removeEventListener(act, onStop, true);
    };
  }, [onStop]);
  useEffect(() => {
    if (!isAsked) onAnswered();
  }, [isAsked]);
  if (!useDelayElapsed(200)) return null;
  return (
    <Text c="dimmed" role="status">
      {t('officialKm.awaited', 'Le paiement s’ouvre dès que la distance officielle est là.')}
    </Text>
  );
}
