import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isFilled, totalOf } from '#shared/billing/act-line.ts';
import { readInvoiceData, writeClassicData } from '#shared/billing/invoices/invoice-data.ts';
import type { Pricing } from '#shared/billing/pricing.ts';
import { type AnswerOf, useAction } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { Dialog, DialogCloseButton } from '../../ui/dialog.tsx';
import { Failed, Loading } from '../../ui/states.tsx';
import { useUnsaved } from '../../ui/unsaved.ts';
import { useActLines } from '../entry/acts/act-lines.ts';
import { pointAtProblem } from '../entry/acts/act-problem.ts';
import { LineEditor } from '../entry/acts/line-editor.tsx';
import { usePricing, useShortcuts } from '../entry/acts/reference-data.ts';
import { shownAmount } from './amounts.ts';
import classes from './history.module.css';

interface Props {
  document: AnswerOf<'get-invoice'>;
  onClose(): void;
}

/** Corrects what was billed. Payments, payer and accident stay as they are. */
export function EditActsModal({ document, onClose }: Props) {
  const { t } = useTranslation();
  const { pricing, error, retry, isRetrying } = usePricing(document.patient_insurance);
  return (
    <Dialog onClose={onClose} size="sheet" title={t('invoiceHistory.editActs', 'Modifier les actes')}>
      {pricing ? (
        <ActsForm {...{ document, pricing, onClose }} />
      ) : error ? (
        <Failed error={error} retry={retry} retrying={isRetrying} />
      ) : (
        <Loading />
      )}
    </Dialog>
  );
}

function ActsForm({ document, pricing, onClose }: Props & { pricing: Pricing }) {
  const { t } = useTranslation();
  const [data] = useState(document.invoice_data);
  const before = readInvoiceData(data)?.lines ?? [];
  const [lines, change] = useActLines(before);
  const shortcuts = useShortcuts();
  const acts = lines.filter(isFilled);
  const editor = useRef<HTMLDivElement>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const save = useAction('update-invoice-codes', {
    done: t('invoiceHistory.actsSaved', 'Actes enregistrés.'),
    onError: () => {},
    onSuccess: onClose,
  });
  useUnsaved(writeClassicData(acts) !== writeClassicData(before), save.isPending);
  const submit = () => {
    const found = pointAtProblem(acts, editor.current);
    setProblem(found);
    if (!found && acts.length && !save.isPending)
      save.mutate({ invoiceId: document.invoice_id, codes: acts, before: data ?? undefined });
  };
  const failure = problem ?? (save.error && errorText(save.error));
  const stored = document.invoice_total_amount;
  const total = totalOf(acts);
  return (
    <Stack>
      {stored !== totalOf(before) && (
        <Alert color="orange">
          {t(
            'invoiceHistory.editCodesTotalMismatch',
            'La facture porte {{stored}} €, ses actes font {{lines}} €. En enregistrant, le total devient celui des actes.',
            { stored: shownAmount(stored), lines: shownAmount(totalOf(before)) },
          )}
        </Alert>
      )}
      <div ref={editor} className={classes.editor} onInput={() => setProblem(null)}>
        <LineEditor autoFocus {...{ lines, change, pricing }} shortcuts={shortcuts.all} onDone={submit} />
      </div>
      {failure && (
        <Alert color="red" role="alert">
          {failure}
        </Alert>
      )}
      <Group justify="end">
        <Text flex={1} fw={600}>
          {t('invoiceHistory.newTotal', 'Total {{total}} €', { total: shownAmount(total) })}
          {total !== stored && (
            <Text span c="dimmed">
              {' '}
              {t('invoiceHistory.oldTotal', 'au lieu de {{total}} €', { total: shownAmount(stored) })}
            </Text>
          )}
        </Text>
        <DialogCloseButton variant="default">{t('ui.cancel', 'Annuler')}</DialogCloseButton>
        <Button loading={save.isPending} disabled={!acts.length} onClick={submit}>
          {t('ui.save', 'Enregistrer')}
        </Button>
      </Group>
    </Stack>
  );
}
