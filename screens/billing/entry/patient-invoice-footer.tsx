/*
 * Offers the ways to bill the patient whose record is open. Frequent acts, templates and the acts
 * of estimates go through `useFastBilling`, which picks the kind of invoice and calls `leave` back
 * after storing a pre-invoice. Where direct payment isn't available, an extension slot takes the
 * place of these shortcuts. The history link and the button for a new invoice are there in both
 * cases, and the latter prefers the doctor's own dialog to the usual flow.
 */
import { Button, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link, useNavigate } from 'react-router';
import { hasDrafts, hasLosableDrafts, useOpenPatients } from '../../patients/open/open-patients.ts';
import { Slots } from '../../shell/extensions.tsx';
import { isPatientComing } from '../../ui/pages/awaited-page.ts';
import { useFirstPress } from '../../ui/pages/first-press.ts';
import { mayLeavePage } from '../../ui/pages/leave-page.ts';
import { EstimateButtons } from '../estimates/estimate-buttons.tsx';
import { useShortcuts } from './acts/reference-data.ts';
import { TemplatesMenu } from './acts/templates-menu.tsx';
import { BilledVisitNote } from './billed-visit.tsx';
import { patientFooters } from './footer-point.ts';
import { useNewInvoiceDialog } from './new-invoice-point.ts';
import { useFastBilling } from './payment/fast-billing.ts';
import { FastInvoiceKind } from './payment/fast-invoice-kind.tsx';
import { useHasDirectPayment } from './payment/has-direct-payment.ts';
import classes from './steps.module.css';

/** The footer of a patient's record. Its frequent acts lead straight to the payment. */
export function PatientInvoiceFooter({ patientId }: { patientId: number }) {
  const { t } = useTranslation();
  // Each frequent text is the button's label, its React key and the input of `bill` at once, so
  // the texts must differ from one another.
  const { frequent, templates } = useShortcuts();
  const navigate = useNavigate();
  const patients = useOpenPatients();
  /** A stored pre-invoice ends the visit: the secretary takes over. */
  const leave = async () => {
    const { tabs } = patients.state;
    // The record is left only if it is the sole open tab and holds no drafts that would be lost.
    // With two patients open, for example, the user stays where he is.
    if (tabs.length > 1 || tabs.some(hasLosableDrafts)) return;
    if (!(await mayLeavePage({ invoice: { patientId } }))) return;
    // Awaited so that the tabs are closed only after the record has been left. The check that
    // follows reads `patients.state` anew, since `tabs` dates from before the waits.
    await navigate('/');
    // What is left for later keeps its tab.
    if (!patients.state.tabs.some(hasDrafts)) patients.closeAll();
  };
  const onClickCapture = useFirstPress();
  const hasDirectPayment = useHasDirectPayment();
  // Undefined for doctors without a dialog of their own, whose invoices then begin with
  // `openInvoice`.
  const openDialog = useNewInvoiceDialog();
  // Passing `leave` does more than set a callback: it allows the type 'Prefacture' and dates the
  // acts by the patient's visit instead of today.
  const { bill, billLines, type, isReady, openInvoice, paymentModal, visit } = useFastBilling(
    patientId,
    leave,
  );
  return (
    <div className={classes.atFoot}>
      {hasDirectPayment ? (
        <>
          {type && <FastInvoiceKind type={type} />}
          <Group
            gap="xs"
            className={classes.frequent}
            // Two presses would store two pre-invoices.
            onClickCapture={onClickCapture}
          >
            {visit.mayBill ? (
              <>
                <EstimateButtons patientId={patientId} onChoose={({ codesCNS }) => billLines(codesCNS)} />
                {frequent.map((text) => (
                  <Button
                    key={text}
                    variant="default"
                    size="compact-sm"
                    disabled={!isReady}
                    onClick={() => bill(text)}
                  >
                    {text}
                  </Button>
                ))}
              </>
            ) : (
              <BilledVisitNote {...visit} />
            )}
          </Group>
          {visit.mayBill && <TemplatesMenu templates={templates} onChoose={bill} />}
        </>
      ) : (
        <div className={classes.frequent}>
          <Slots point={patientFooters} props={{ patientId }} />
        </div>
      )}
      <Button
        variant="subtle"
        size="compact-sm"
        component={Link}
        to="/invoices/history"
        state={{ filters: [{ id: 'patient_id', value: patientId }] }}
      >
        {t('appShellPatientFooter.invoiceHistory', 'Ses factures')}
      </Button>
      <Button
        variant="light"
        size="compact-sm"
        title="F2"
        aria-keyshortcuts="F2"
        onClick={() => {
          // While another patient is on his way to the screen, a press would still bill the one
          // who is being left.
          if (isPatientComing()) return;
          if (openDialog) openDialog(patientId);
          else void openInvoice({ flow: 'invoice', state: { patientId } });
        }}
      >
        {t('headers.invoiceStep1', 'Nouvelle facture')}
      </Button>
      {paymentModal}
    </div>
  );
}
