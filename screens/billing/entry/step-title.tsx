/*
 * Renders the heading of an invoice step as breadcrumbs: the title of the entry step as a way
 * back, if there is one, then the title of the current step. Both come from one table of titles,
 * built on each render.
 */
import { Breadcrumbs, UnstyledButton } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import classes from './invoice-window.module.css';

export type InvoiceStep = 'entry' | 'payment' | 'print' | 'direct';

interface Props {
  step: InvoiceStep;
  state: InvoiceStepState;
  /** Goes back to the acts. */
  onBack?: (() => void) | false;
  isLocked: boolean;
}

/** The title of a step of the invoice dialog, with the way back before it. */
export function StepTitle({ step, state, onBack, isLocked }: Props) {
  const { t } = useTranslation();
  const { selectedPatient: name = '' } = state;
  // The Record type makes the compiler ask for a title as soon as InvoiceStep gets a new member.
  const titles: Record<InvoiceStep, string> = {
    entry: t('headers.invoiceStep1', 'Nouvelle facture'),
    payment: t('invoiceClassicStep2.header', 'Paiement de {{patient}}', { patient: name }),
    direct: t('invoicePIDStep2.header', 'Paiement direct de {{patient}}', { patient: name }),
    print: t('invoiceClassicStep3.printHeader', 'Mémoire de {{name}}', { name }),
  };
  // Without `onBack` only the current title is left. `isLocked` keeps the way back visible but
  // disables it.
  return (
    <Breadcrumbs separator="›" separatorMargin={6}>
      {onBack && (
        <UnstyledButton disabled={isLocked} onClick={onBack} className={classes.back}>
          {titles.entry}
        </UnstyledButton>
      )}
      <span>{titles[step]}</span>
    </Breadcrumbs>
  );
}
