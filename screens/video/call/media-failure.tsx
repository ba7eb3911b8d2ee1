/*
 * Turns the name of the error with which the browser refused the camera or microphone into a
 * sentence, and shows it with a button to try again.
 */
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ExplainedError } from '../../data/refusals.ts';
import { Failed } from '../../ui/pages/states.tsx';

/** Says why neither picture nor voice can be sent, by the browser's reason. */
export function MediaFailure({ error, retry }: { error: unknown; retry(): Promise<void> }) {
  const { t } = useTranslation();
  const texts: Record<string, string> = {
    NotFoundError: t(
      'videoCall.noDevice',
      'Cet ordinateur n’a pas de caméra ou pas de micro. Branchez-les, puis réessayez.',
    ),
    NotReadableError: t(
      'videoCall.deviceInUse',
      'La caméra ou le micro ne répond pas. Fermez l’autre programme qui s’en sert, puis réessayez.',
    ),
    NotAllowedError: t(
      'videoCall.deviceBlocked',
      'Les réglages de cet ordinateur ne laissent pas Vuzo utiliser la caméra et le micro.',
    ),
  };
  // A name that the table lacks, such as OverconstrainedError, gets the general sentence.
  const text =
    texts[(error as Error).name] ??
    t('videoCall.deviceFailed', 'La caméra et le micro n’ont pas pu être ouverts.');
  const [isRetrying, setRetrying] = useState(false);
  const tryAgain = () => {
    setRetrying(true);
    // VideoCall.open catches a refused camera and still resolves, so the button is freed after a
    // further failure too.
    void retry().finally(() => setRetrying(false));
  };
  // The ref function is defined outside the component, so its identity stays the same and React
  // doesn't call it, and move the focus, on each render.
  return (
    <div ref={focusButton}>
      <Failed error={new ExplainedError(text)} retry={tryAgain} retrying={isRetrying} />
    </div>
  );
}

/** The window has nothing else to press. */
const focusButton = (failure: HTMLElement | null) => failure?.querySelector('button')?.focus();
