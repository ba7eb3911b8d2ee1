import { Checkbox, Text } from '@mantine/core';
import { use, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { PrintedDoctor } from '#shared/documents/people.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';

/** Whether a document is by this window's doctor, and not by a colleague. */
export const useIsOwn = (issuer: PrintedDoctor): boolean =>
  String(issuer.code_prestataire).replace(/\D/g, '') === use(WindowDoctor);

/**
 * Offers the doctor's stamp and signature in a print step: render `control`, and put `signature` into the page's
 * context. A colleague's document is never signed here.
 */
export function useSignatureChoice(issuer: PrintedDoctor) {
  const { t } = useTranslation();
  const isOwn = useIsOwn(issuer);
  const { data, error } = useAnswer('get-printed-signature', {}, { enabled: isOwn });
  const [isSigned, setSigned] = useState(false);
  const offer = data ? (
    <Checkbox
      label={t('printOrdonnanceModal.signed', 'Avec cachet et signature')}
      checked={isSigned}
      onChange={({ currentTarget }) => setSigned(currentTarget.checked)}
    />
  ) : (
    error && (
      <Text role="alert" c="var(--mantine-color-error)">
        {t('documentSignature.loadError', 'Le cachet et la signature n’ont pas pu être chargés.')}
      </Text>
    )
  );
  return { signature: (isOwn && isSigned && data) || null, control: isOwn && offer };
}
