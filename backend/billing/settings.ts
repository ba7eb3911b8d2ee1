import { z } from 'zod';
import { invoiceNumberFormats } from '#shared/billing/invoices/invoice-number.ts';
import { flag, oneOf } from '../core/calls/fields.ts';
import type { Database, DoctorData } from '../core/database.ts';
import { readSetting, writeSetting } from '../db/settings.ts';

const words = z.string().nullable();

/** The doctor's invoice settings: key, schema and fallback of each. */
const settings = {
  /** How the number of an invoice is printed. "year-number" counts anew each year. */
  invoiceNumberFormat: ['settings/invoice-number-format', oneOf(...invoiceNumberFormats), 'number'],
  /** Patients insured with RCAM pay 15 % more. */
  nonCnsInsuranceSurcharge: ['settings/non-cns-insurance-surcharge', flag, false],
  withoutDescriptions: ['settings/is-invoice-without-description-for-codes', flag, false],
  showCodeDetails: ['settings/show-CNS-code-details', flag, false],
  /** Offers codes while one is typed. */
  showCodeList: ['settings/is-show-cns-code-list', flag, true],
  paymentInModal: ['settings/is-invoice-payment-in-modal', flag, false],
  hidePrintButton: ['settings/is-hide-print-invoice-last-step-button', flag, false],
  fastInvoiceType: ['settings/footer-fast-invoice-type', words, null],
  /** Printed above the bank details of a memoire. */
  bankDetailsAlert: ['settings/bank-details-alert', words, null],
  /** The body of the first reminder. */
  rappel1Text: ['settings/rappel1-text', words, null],
  showBankDetailsInPid: ['settings/is-show-bank-details-in-pid', flag, false],
  /** How many of the usual invoices are offered while one is entered. */
  topCodesLimit: ['settings/top-cns-codes-limit', words, null],
} as const;

type Settings = typeof settings;
type Name = keyof Settings;
export type BillingSettings = { [Each in Name]: z.output<Settings[Each][1]> };

export function billingSettings(db: Database): BillingSettings {
  const values = Object.entries(settings).map(([name, [key, schema, fallback]]) => {
    const read = schema.safeParse(readSetting(db, key));
    return [name, read.success ? read.data : fallback];
  });
  return Object.fromEntries(values);
}

/** What `changeBillingSettings` takes: any of the settings. */
export const billingSettingChanges = Object.fromEntries(
  Object.entries(settings).map(([name, [, schema]]) => [name, schema.optional()]),
) as { [Each in Name]: z.ZodOptional<Settings[Each][1]> };

export function changeBillingSettings({ db, doctor }: DoctorData, changes: Partial<BillingSettings>): void {
  db.transaction(() => {
    for (const [name, value] of Object.entries(changes)) {
      writeSetting(db, doctor, settings[name as Name][0], value === null ? null : String(value));
    }
  });
}
