/*
 * Declares the calls for payers, payment methods, bank accounts and payer organisations. Each
 * entry checks its input against a schema, then hands the values to a function of a neighbouring
 * module, which does the reading or writing. Where a path carries an id, most entries split it
 * from the remaining fields, so that only those are passed on as values to store. Creating calls
 * wrap their work in `call.once` and set `once` beside it. Changes to shared settings ask for
 * `settings.access`, while payer organisations are open to any user.
 */
import { z } from 'zod';
import { filled, flag, listOf, rowId, text } from '../../core/calls/fields.ts';
import { operation } from '../../core/operation.ts';
import { bankAccountsOf, saveBankAccounts } from './bank-accounts.ts';
import {
  findPayerOrganizations,
  getPatientPayerOrganizations,
  getPayerOrganization,
  insertPayerOrganization,
  setPatientPayerOrganizations,
  updatePayerOrganizationEverywhere,
} from './payer-organizations.ts';
import { addOtherPayer, changeOtherPayer, listOtherPayers } from './payers.ts';
import {
  addPaymentMethod,
  deletePaymentMethod,
  listPaymentMethods,
  setPaymentMethodSettings,
} from './payment-methods.ts';

const payer = { short_name: filled, address: z.string().default('') };
const optional = z.string().max(10_000).nullish();
/**
 * Missing, null and blank all end as NULL in an organisation, because `valuesOf` writes every
 * field of the card.
 */
const organization = {
  name: filled,
  address: optional,
  house_number: optional,
  postal_code: optional,
  city: optional,
  country: optional,
  phone: optional,
  email: optional,
};
/**
 * Loose, so that keys not named here survive: the list is stored as sent, and a strict object
 * would drop or reject them.
 */
const account = z.looseObject({
  id: z.number().int(),
  is_cns: z.union([z.literal(0), z.literal(1)]),
  details: optional,
  short: optional,
});

/** Who pays, how, and into which account. */
export const payerOperations = {
  'get-other-payers': operation('GET other-payers', {
    needs: 'user',
    reads: 'payers',
    run: (_, { db }) => listOtherPayers(db),
  }),
  'create-payer': operation('POST other-payers', {
    needs: 'settings.access',
    once: true,
    status: 201,
    input: payer,
    run: (card, call) => call.once(() => addOtherPayer(call, card)),
  }),
  'update-payer': operation('PUT other-payers/:id', {
    needs: 'settings.access',
    refusals: { payer_not_found: [404, { message: 'Payer not found', error: 'payer_not_found' }] },
    input: { id: rowId, short_name: filled.optional(), address: z.string().optional() },
    run: ({ id, ...card }, call) => changeOtherPayer(call, id, card),
  }),

  'get-payment-methods-interface-settings': operation('GET settings/payment-methods-interface-settings', {
    needs: 'user',
    reads: 'payers',
    run: (_, { db }) => listPaymentMethods(db),
  }),
  'set-payment-methods-interface-settings': operation('PUT settings/payment-methods-interface-settings/:id', {
    needs: 'settings.access',
    input: {
      id: rowId,
      history_pid: flag.optional(),
      history_classic: flag.optional(),
      new_pid: flag.optional(),
      new_classic: flag.optional(),
      label: z.string().optional(),
    },
    run: ({ id, ...settings }, call) => setPaymentMethodSettings(call, id, settings),
  }),
  'add-payment-method': operation('POST settings/payment-methods-interface-settings', {
    needs: 'settings.access',
    once: true,
    refusals: { EMPTY_LABEL: [422, { error: 'EMPTY_LABEL' }] },
    input: { label: z.string().trim().default('') },
    // A missing label arrives here as an empty text and not as an input error.
    run: ({ label }, call) => call.once(() => addPaymentMethod(call, label)),
  }),
  'delete-payment-method': operation('DELETE settings/payment-methods-interface-settings/:id', {
    needs: 'settings.access',
    input: { id: rowId },
    run: ({ id }, call) => deletePaymentMethod(call, id),
  }),

  'get-doctor-bank-accounts': operation('GET doctors/bank-accounts', {
    needs: 'user',
    reads: 'doctors',
    // An account stored without `is_cns` is returned with 0, so the list can be sent back to the
    // save, whose schema demands 0 or 1.
    run: (_, { db }) => bankAccountsOf(db),
  }),
  /** The whole list, with one account that the CNS pays to. */
  'save-doctor-bank-accounts': operation('POST doctors/bank-accounts', {
    needs: 'settings.access',
    input: {
      data: listOf(account).refine((accounts) => accounts.filter(({ is_cns }) => is_cns).length === 1),
    },
    // Overwrites the stored list as a whole: an account left out of `data` is gone afterwards.
    run: ({ data }, call) => saveBankAccounts(call, data),
  }),

  'search-payer-organizations': operation('GET payer-organizations/search', {
    needs: 'user',
    reads: 'payers',
    input: { q: text('').catch('') },
    // An unusable `q` becomes an empty text, which matches every organisation, so the answer is
    // then the start of the whole list.
    run: ({ q }, call) => findPayerOrganizations(call, q),
  }),
  /** With the uuid of a colleague's organisation, takes it over. */
  'add-payer-organization': operation('POST payer-organizations', {
    needs: 'user',
    once: true,
    status: 201,
    input: { ...organization, uuid: z.string().optional() },
    run: (card, call) => call.once(() => insertPayerOrganization(call, card)),
  }),
  'update-payer-organization': operation('PUT payer-organizations/:id', {
    needs: 'user',
    input: { id: rowId, ...organization },
    stored: ({ id }, { db }) => getPayerOrganization(db, id),
    // The card replaces the old one completely. A caller who changes only the phone must send the
    // address too, or it is cleared.
    run: ({ id, ...card }, call) => updatePayerOrganizationEverywhere(call, id, card),
  }),
  'get-patient-payer-organizations': operation('GET patients/:id/payer-organizations', {
    needs: 'user',
    reads: ['patients', 'payers'],
    input: { id: rowId },
    run: ({ id }, { db }) => getPatientPayerOrganizations(db, id),
  }),
  /** The first one in the list gets the patient's invoices. */
  'set-patient-payer-organizations': operation('PUT patients/:id/payer-organizations', {
    needs: 'user',
    input: { id: rowId, organizationIds: listOf(rowId.catch(0)).default([]) },
    stored: ({ id }, { db }) => getPatientPayerOrganizations(db, id),
    // An invalid id was read as 0 instead of failing the call, and ids that no organisation has
    // are skipped on writing. A missing or empty list removes all of the patient's organisations.
    run: ({ id, organizationIds }, call) => {
      setPatientPayerOrganizations(call, id, organizationIds);
      return { success: true };
    },
  }),
};
