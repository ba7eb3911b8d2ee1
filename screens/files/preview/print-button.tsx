/*
 * Puts a print button among the viewer's actions and runs the viewer's own `print` function as a
 * mutation, handing it `printHtml`. The mutation supplies the loading state and sends failures to
 * the notifications.
 */
import { IconPrinter } from '@tabler/icons-react';
import { useMutation } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { useFastPrint } from '../../ui/print/fast-print.ts';
import { PreviewButton, ViewerActions } from './preview-frame.tsx';

export type PrintHtml = ReturnType<typeof useFastPrint>['printHtml'];

/** The action of a viewer that prints without a dialog of its own. */
export function PrintButton({ print }: { print(printHtml: PrintHtml): ReturnType<PrintHtml> }) {
  const { t } = useTranslation();
  const { printHtml } = useFastPrint();
  const { mutate, isPending } = useMutation({
    mutationFn: () => print(printHtml),
    // Only the outcome `printed` is announced; after any other, no message claims that the
    // document went to the printer.
    onSuccess: (outcome) =>
      outcome === 'printed' && notifySuccess(t('preview.printed', 'Le document est envoyé à l’imprimante.')),
    onError: notifyError,
  });
  return (
    <ViewerActions>
      <PreviewButton
        icon={IconPrinter}
        label={t('commonButtons.print', 'Imprimer')}
        loading={isPending}
        onClick={() => mutate()}
      />
    </ViewerActions>
  );
}
