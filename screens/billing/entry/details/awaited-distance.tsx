import { Text } from '@mantine/core';
import { useEffect } from 'react';
import { useTranslation } from 'react-i18next';
import { useDelayElapsed } from '../../../ui/pages/delay-elapsed.ts';
import { useImpatientEnter } from '../../../ui/pages/impatient-enter.ts';

interface Props {
  isAsked: boolean;
  onAnswered(): void;
  onStop(): void;
}

/**
 * Rendered while the payment waits for the official distance. Any key or click ends the wait, or the payment would open
 * while the user types the kilometres. Enter would only begin it again.
 */
export function AwaitedDistance({ isAsked, onAnswered, onStop }: Props) {
  const { t } = useTranslation();
  const letEnterAct = useImpatientEnter();
  useEffect(() => {
    const stop = () => {
      letEnterAct();
      onStop();
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Enter' || event.ctrlKey || event.metaKey) return stop();
      event.preventDefault();
      event.stopPropagation();
    };
    window.addEventListener('keydown', onKeyDown, true);
    window.addEventListener('pointerdown', stop, true);
    return () => {
      window.removeEventListener('keydown', onKeyDown, true);
      window.removeEventListener('pointerdown', stop, true);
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
