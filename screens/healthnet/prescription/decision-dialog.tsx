import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { SheetDialog } from '../sheet-dialog.tsx';

/** Prints the title of coverage, or the letter by which the CNS refuses it. */
export function DecisionDialog({
  ordonnanceId,
  isAccepted,
  onClose,
}: {
  ordonnanceId: number;
  isAccepted: boolean;
  onClose(): void;
}) {
  const { t } = useTranslation();
  return (
    <SheetDialog
      title={
        isAccepted
          ? t('healthNet.ordonnance.titreSheet', 'Titre de prise en charge')
          : t('healthNet.ordonnance.refusalLetter', 'Refus de prise en charge')
      }
      by={useAnswer('get-printed-healthnet-decision', { id: ordonnanceId })}
      onClose={onClose}
    />
  );
}
