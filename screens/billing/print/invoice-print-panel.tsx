import { type ComponentProps, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { PrintPanel } from '../../ui/print/print-panel.tsx';

interface Props extends Pick<ComponentProps<typeof PrintPanel>, 'paper' | 'setLocked' | 'children'> {
  /** The invoices that count as sent once they are printed. */
  sends(): Promise<readonly number[]>;
  /** What they are marked as. By default, the invoice itself was sent. */
  mark?: `mark-invoices-as-${'mail' | 'rappel1' | 'rappel2' | 'final'}-sent`;
  onDone(): void;
}

/** Prints invoices, and marks as sent only what was printed. */
export function InvoicePrintPanel({ sends, mark = 'mark-invoices-as-mail-sent', onDone, ...panel }: Props) {
  const { t } = useTranslation();
  const markSent = useAction(mark);
  // What comes next may become known only while the sheet is printed.
  const done = useRef(onDone);
  done.current = onDone;
  const onPrinted = async (outcome: 'printed' | 'perhaps', sent: readonly number[] = []) => {
    const question = {
      title: t('printPanel.isPrinted', 'L’impression a-t-elle réussi ?'),
      yes: t('printPanel.markSent', 'Oui, marquer comme envoyé'),
      isHarmless: true,
    };
    if (sent.length) {
      if (outcome === 'perhaps' && !(await confirm(question))) return;
      // The paper is out. A failed mark is reported, and can be set in the history.
      await markSent.mutateAsync({ ids: [...sent] }).catch(() => {});
    }
    done.current();
  };
  return <PrintPanel {...panel} prepare={sends} onPrinted={onPrinted} />;
}
