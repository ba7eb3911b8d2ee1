/*
 * Checks on mount whether the OCR agreement is pending, already accepted or unavailable, and
 * answers through `onDone`. A pending document opens the signing dialog, which then gives the
 * answer. The other cases are settled without showing anything but a possible error.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../data/bridge.ts';
import { notifyError } from '../data/notifications.ts';
import { useRequest } from '../data/operations.ts';
import { ExplainedError } from '../data/refusals.ts';
import { usePermission } from '../shell/context.ts';
import { AgreementSigningDialog } from './signing-dialog.tsx';
import type { Agreement } from './use-signing.ts';
import { whoSigns } from './who-signs.ts';

/** Render it when OCR needs its agreement. It offers the document if one is pending, and reports the outcome. */
export function OcrAgreementOpener({ onDone }: { onDone(isAccepted: boolean): void }) {
  const { t } = useTranslation();
  const request = useRequest();
  const maySign = usePermission('settings.access');
  const [agreement, setAgreement] = useState<Agreement | null>(null);
  // An effect event sees the latest props without being a dependency, so the check runs on mount
  // and not whenever `onDone` changes.
  const open = useEffectEvent(async () => {
    try {
      const pending = await request('get-pending-agreement', { type: 'ocr' });
      if (pending && !maySign) throw new ExplainedError(t(whoSigns.key, whoSigns.french));
      // Returns without calling `onDone`: signing or cancelling in the dialog will do that.
      if (pending) return setAgreement(pending);
      const { accepted } = await request('is-agreement-accepted', { type: 'ocr' });
      // Nothing pending and nothing accepted means OCR can't be used. Throwing sends this through
      // the same catch as a failed request.
      if (!accepted) throw new Refusal('service_not_set_up');
      onDone(true);
    } catch (error) {
      notifyError(error);
      onDone(false);
    }
  });
  useEffect(() => void open(), []);

  return (
    agreement && (
      <AgreementSigningDialog
        agreement={agreement}
        title={t('agreements.ocrTitle', 'Accord OCR – Reconnaissance optique')}
        secondary={{ label: t('agreements.cancel', 'Annuler'), onClick: () => onDone(false) }}
        onAccepted={() => onDone(true)}
      />
    )
  );
}
