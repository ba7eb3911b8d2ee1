import { use, useMemo } from 'react';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import { WindowDoctor } from '../../data/operations.ts';
import { text } from '../../data/text.ts';
import { useOpenPatients } from '../../patients/open/open-patients.ts';
import { useInstallation } from '../../shell/context.ts';

const KEY = 'invoice';
const label = text('headers.invoiceStep1', 'Nouvelle facture');

/**
 * The invoices that were begun, as drafts of their patients' tabs. A colleague's patient has no tab here, and his id
 * means somebody else in this account, so he has no draft.
 */
export function useInvoiceDrafts() {
  const patients = useOpenPatients();
  const { doctor } = useInstallation();
  const isOwn = use(WindowDoctor) === doctor;
  return useMemo(() => {
    const get = (patientId: number) =>
      isOwn ? (patients.tabOf(patientId)?.drafts[KEY]?.value as InvoiceStepState | undefined) : undefined;
    /** An invoice in which nothing is typed removes the draft. */
    const set = (patientId: number, value: InvoiceStepState) => {
      // Opening a draft changes nothing, and must not render the tabs again.
      const isSame = JSON.stringify(value) === JSON.stringify(get(patientId));
      if (isOwn && !isSame) patients.setDraft(patientId, KEY, isBegun(value) ? { label, value } : null);
    };
    /** False for acts that went straight to the payment, past the draft. */
    const holds = (patientId: number, lines: readonly CnsCodeLine[] = []) =>
      !!get(patientId)?.codesCNS?.some(({ uuid }) => lines.some((line) => line.uuid === uuid));
    /** Acts that were billed leave the draft. Those typed since then stay. */
    const removeActs = (patientId: number, billed: readonly string[]) => {
      const acts = get(patientId)?.codesCNS ?? [];
      const rest = acts.filter(({ uuid }) => !billed.includes(uuid));
      if (rest.length < acts.length) set(patientId, rest.length ? { patientId, codesCNS: rest } : {});
    };
    return { isKept: isOwn, get, set, holds, removeActs };
  }, [patients, isOwn]);
}

const isBegun = ({ codesCNS, customInvoiceNumber, medicalDetails }: InvoiceStepState): boolean =>
  !!codesCNS?.length || !!customInvoiceNumber || Object.values(medicalDetails ?? {}).some(Boolean);
