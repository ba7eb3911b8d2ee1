import { z } from 'zod';
import { defaultReminderLetterText } from '#shared/billing/invoices/reminders.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { getDoctorRow, updateDoctorDetails } from '../../doctors/doctors.ts';
import { billingSettings, changeBillingSettings } from '../settings.ts';

const read = (route: string, textOf: (db: Database) => string | null | undefined) =>
  operation(`GET ${route}`, {
    needs: 'user',
    reads: ['settings', 'doctors'],
    run: (_, { db }) => textOf(db) ?? null,
  });

const write = (route: string, save: (here: DoctorData, value: string) => unknown) =>
  operation(`PUT ${route}`, {
    needs: 'settings.access',
    input: { value: z.string() },
    run: ({ value }, call) => void save(call, value),
  });

/** The practice's own texts on invoices and reminders. */
export const textOperations = {
  'get-details': read('details', (db) => getDoctorRow(db)?.details),
  'get-bank-details': read('bank-details', (db) => getDoctorRow(db)?.bank_details),
  'get-address': read('address', (db) => getDoctorRow(db)?.address),
  'set-address': write('address', (here, address) => updateDoctorDetails(here, { address })),
  'get-bank-details-alert': read('bank-details-alert', (db) => billingSettings(db).bankDetailsAlert),
  'set-bank-details-alert': write('bank-details-alert', (here, bankDetailsAlert) =>
    changeBillingSettings(here, { bankDetailsAlert }),
  ),
  'get-rappel1-text': read(
    'rappel1-text',
    (db) => billingSettings(db).rappel1Text || defaultReminderLetterText,
  ),
  'set-rappel1-text': write('rappel1-text', (here, rappel1Text) =>
    changeBillingSettings(here, { rappel1Text }),
  ),
};
