/*
 * Builds routes that read and save single texts, each around a getter for the stored value. Users
 * may read, but saving needs access to the settings. Details, bank details and address come from
 * the doctor's row, the other texts from the billing settings. An empty text for the first
 * reminder reads as the default letter.
 */
import { z } from 'zod';
import { defaultReminderLetterText } from '#shared/billing/invoices/reminders.ts';
import { neverMerged } from '#shared/changes.ts';
import { editInput, mergeEdit } from '../../core/calls/edit.ts';
import type { Database, DoctorData } from '../../core/database.ts';
import { operation } from '../../core/operation.ts';
import { getDoctorRow, updateDoctorDetails } from '../../doctors/doctors.ts';
import { saveBankDetails } from '../payers/bank-accounts.ts';
import { billingSettings, changeBillingSettings } from '../settings.ts';

type TextOf = (db: Database) => string | null | undefined;

const read = (route: string, textOf: TextOf) =>
  operation(`GET ${route}`, {
    needs: 'user',
    reads: ['settings', 'doctors'],
    // A missing text is answered as null, while an empty one stays an empty string.
    run: (_, { db }) => textOf(db) ?? null,
  });

/** The text is saved while it is typed. It is formatted, so two versions are never mixed. */
const write = (route: string, textOf: TextOf, save: (here: DoctorData, value: string) => unknown) =>
  operation(`PUT ${route}`, {
    needs: 'settings.access',
    input: { value: z.string(), ...editInput },
    // Reading the stored text and replacing it share one transaction, so the text that is compared
    // is still the one that gets replaced.
    run: (edit, call) =>
      call.db.transaction(() => {
        // An unset text is compared as an empty string. If no value comes back, nothing is saved,
        // but an empty string is a value, so a text can be cleared.
        const { value } = mergeEdit({ value: textOf(call.db) ?? '' }, edit, neverMerged);
        if (value !== undefined) save(call, value);
      }),
  });

/**
 * Without a doctor's row this gives undefined, which is answered as null.
 */
const details: TextOf = (db) => getDoctorRow(db)?.details;
const bankDetails: TextOf = (db) => getDoctorRow(db)?.bank_details;
const address: TextOf = (db) => getDoctorRow(db)?.address;
const bankDetailsAlert: TextOf = (db) => billingSettings(db).bankDetailsAlert;

/** The practice's own texts on invoices and reminders. */
export const textOperations = {
  'get-details': read('details', details),
  'set-details': write('details', details, (here, details) => updateDoctorDetails(here, { details })),
  'get-bank-details': read('bank-details', bankDetails),
  'set-bank-details': write('bank-details', bankDetails, saveBankDetails),
  'get-address': read('address', address),
  'set-address': write('address', address, (here, address) => updateDoctorDetails(here, { address })),
  'get-bank-details-alert': read('bank-details-alert', bankDetailsAlert),
  'set-bank-details-alert': write('bank-details-alert', bankDetailsAlert, (here, bankDetailsAlert) =>
    changeBillingSettings(here, { bankDetailsAlert }),
  ),
  'get-rappel1-text': read(
    'rappel1-text',
    (db) => billingSettings(db).rappel1Text || defaultReminderLetterText,
  ),
  'set-rappel1-text': write(
    'rappel1-text',
    (db) => billingSettings(db).rappel1Text,
    (here, rappel1Text) => changeBillingSettings(here, { rappel1Text }),
  ),
};
