import { Alert } from '@mantine/core';
import { type ReactNode, useEffect, useRef } from 'react';
import { useTranslation } from 'react-i18next';

/** Takes the place of the send button. After a send it passes the focus to the print button above, which comes next. */
export function SentToCns({ movesFocus, children }: { movesFocus: boolean; children?: ReactNode }) {
  const { t } = useTranslation();
  const alert = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!movesFocus) return;
    // The print button is enabled again only with the next render.
    const frame = requestAnimationFrame(() =>
      alert.current
        ?.closest(':has(> [data-autofocus])')
        ?.querySelector<HTMLElement>(':scope > [data-autofocus]')
        ?.focus(),
    );
    return () => cancelAnimationFrame(frame);
  }, [movesFocus]);
  return (
    <Alert ref={alert} color="green" role="status">
      {t('invoiceClassicStep3.sentToCnsSuccessfully', 'Transmis à la CNS.')} {children}
    </Alert>
  );
}
