/*
 * Runs a text recognition and deals with a refusal for want of an agreement. `useOcr` holds the
 * whole course and leaves the drawing to its caller, which has to render `agreement` somewhere;
 * `FileOcrButton` does so for a stored file. A run ends in an answer, in an error notice, or in
 * the agreement, after which a second run may follow.
 */
import { IconTextScan2 } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { OcrAgreementOpener } from '../agreements/ocr-agreement.tsx';
import { Refusal } from '../data/bridge.ts';
import { notifyError, notifyWarning } from '../data/notifications.ts';
import { useRequest } from '../data/operations.ts';
import type { Recognized, TextRecognizerProps } from '../files/extension-points.ts';
import { PreviewButton } from '../files/preview/preview-frame.tsx';

/** Runs a recognition. If the back end asks for the agreement, `agreement` offers it and then runs it again. */
export function useOcr(recognize: () => Promise<Recognized>, onAnswer: (result: Recognized) => void) {
  const { t } = useTranslation();
  // Also keeps `isRunning` true, so the button stays busy while the agreement is open.
  const [needsAgreement, setNeedsAgreement] = useState(false);
  const { mutate, isPending } = useMutation({ mutationFn: recognize });
  // Callbacks given to `mutate` don't run once the component is gone, so no answer reaches another document.
  const run = (mayAsk: boolean) =>
    mutate(undefined, {
      onSuccess(result) {
        // Only a warning: the answer is still passed on, as it can hold a title or a patient
        // without any text.
        if (!result.text.trim()) notifyWarning(t('ocr.noText', 'Aucun texte n’a été reconnu.'));
        onAnswer(result);
      },
      // Only the first run may ask. If the run after an acceptance is refused for the same reason,
      // the user sees the error instead of the agreement once more.
      onError: (error) =>
        mayAsk && error instanceof Refusal && error.code === 'ocr_agreement'
          ? setNeedsAgreement(true)
          : notifyError(error),
    });
  // Without acceptance it ends here, with no notice and no second run.
  const onDone = (isAccepted: boolean) => {
    setNeedsAgreement(false);
    if (isAccepted) run(false);
  };
  return {
    label: t('notificationsPage.ocrAction', 'Reconnaître le texte (OCR)'),
    start: () => run(true),
    isRunning: isPending || needsAgreement,
    agreement: needsAgreement && <OcrAgreementOpener onDone={onDone} />,
  };
}

export function FileOcrButton({ fileId, onRecognized }: TextRecognizerProps) {
  const request = useRequest();
  const ocr = useOcr(() => request('recognize-file', { fileId }), onRecognized);
  return (
    <>
      <PreviewButton icon={IconTextScan2} label={ocr.label} loading={ocr.isRunning} onClick={ocr.start} />
      {ocr.agreement}
    </>
  );
}
