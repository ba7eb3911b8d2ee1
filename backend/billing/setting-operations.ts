/*
 * Offers single billing settings at fixed addresses, each built from a path and the name of the
 * setting. Users may read, while changes need access to the settings. One setting can be read at
 * two addresses, which give the same stored value.
 */
import type { z } from 'zod';
import { invoiceNumberFormats } from '#shared/billing/invoices/invoice-number.ts';
import { flag, oneOf } from '../core/calls/fields.ts';
import { type HttpRoute, operation } from '../core/operation.ts';
import { type BillingSettings, billingSettings, changeBillingSettings } from './settings.ts';

/**
 * The name also fixes the type of the answer, so a misspelt setting doesn't compile.
 */
const read = <Name extends keyof BillingSettings>(path: string, name: Name) =>
  operation(`GET ${path}`, {
    needs: 'user',
    reads: 'settings',
    run: (_, { db }) => billingSettings(db)[name],
  });

/**
 * Takes the whole route, method included, because some settings are changed by PUT and others by
 * POST.
 */
const write = <Name extends keyof BillingSettings>(
  route: HttpRoute,
  name: Name,
  value: z.ZodType<BillingSettings[Name]>,
) =>
  operation(route, {
    needs: 'settings.access',
    input: { value },
    // Only the named setting is handed over, after its value has passed the given schema.
    run: ({ value }, call) => changeBillingSettings(call, { [name]: value }),
  });

/** Single settings at the addresses where other programs expect them. The screens use "settings/billing". */
export const settingOperations = {
  'is-show-bank-details-in-pid': read('is-show-bank-details-in-pid', 'showBankDetailsInPid'),
  'get-show-bank-details-in-pid': read('settings/is-show-bank-details-in-pid', 'showBankDetailsInPid'),
  'set-show-bank-details-in-pid': write('PUT is-show-bank-details-in-pid', 'showBankDetailsInPid', flag),
  'get-invoice-number-format': read('settings/invoice-number-format', 'invoiceNumberFormat'),
  'set-invoice-number-format': write(
    'POST settings/invoice-number-format',
    'invoiceNumberFormat',
    oneOf(...invoiceNumberFormats),
  ),
  'get-non-cns-insurance-surcharge': read('settings/non-cns-insurance-surcharge', 'nonCnsInsuranceSurcharge'),
  'set-non-cns-insurance-surcharge': write(
    'PUT settings/non-cns-insurance-surcharge',
    'nonCnsInsuranceSurcharge',
    flag,
  ),
};
