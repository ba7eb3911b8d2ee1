import { onTestFinished, vi } from 'vitest';
import type { Desktop } from '#desktop/desktop.ts';
import { blankCodeLine } from '#shared/billing/act-line.ts';
import { writeDirectPaymentData } from '#shared/billing/invoices/invoice-data.ts';
import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { directPaymentShares } from '#shared/billing/payments.ts';
import { directPayments, paymentModels } from '#stand-ins/cns/direct-payments.ts';
import { type Models, startSoapStandIns } from '#stand-ins/cns/soap.ts';
import type { Ask } from '../app/testing.ts';
import { billingPractice } from '../billing/testing.ts';
import { setDesktop } from '../core/processes/desktop.ts';
import { testMigrationContext } from '../db/testing.ts';
import { newKeys } from '../demo/new-keys.ts';
import { saveMachineKeys } from '../doctors/keys.ts';
import { flushExchangeLog } from './exchange/exchange-log.ts';

/**
 * Started once as the module loads and awaited in `soapPractice`, so its practices share the same
 * keys.
 */
const keys = newKeys('Anna', 'Weber');

/** The billing practice, whose doctor has a key, with the SOAP stand-ins. They also serve the given models. */
export async function soapPractice(models: Models = {}) {
  const practice = billingPractice();
  // Only `secure` exists on this desktop; the cast hides that every other member is undefined.
  setDesktop({ secure: testMigrationContext.secure } as Desktop);
  saveMachineKeys(practice.db, await keys);
  practice.db.run`UPDATE doctors SET health_id = '9900000001'`;
  const cns = directPayments();
  // The caller's models are spread last, so they replace payment models of the same name.
  const soap = await startSoapStandIns({ ...paymentModels(cns), ...models });
  for (const [name, value] of Object.entries(soap.settings)) vi.stubEnv(name, value);
  // Vitest accepts this only while a test runs, so `soapPractice` can't be called at module level.
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await Promise.all([soap.close(), flushExchangeLog()]);
  });
  return { ...practice, soap, payments: cns.payments, keys: await keys };
}

export const act = (code = 'C1', tarif = '50,00') => ({ ...blankCodeLine('1'), code, desc: 'Acte', tarif });

/** Simulates acts, and returns the command that the screens would send to pay them. */
export async function commandOf(
  ask: Ask,
  variant: PidVariant = 'soap-v2',
  codesCNS = [act()],
  patientId = 1,
) {
  const simulation = await ask('simulate-direct-payment', { variant, patientId, codesCNS });
  // The command carries the simulation's id and shares. Each call draws a new `requestKey`: to
  // repeat a request, send the same object again.
  return {
    mode: 'validate' as const,
    variant,
    validation: { idReponseSimulation: simulation.total.identifiantReponseSimulation },
    invoice: {
      patient_id: patientId,
      data: writeDirectPaymentData(codesCNS, simulation),
      ...directPaymentShares(simulation.total),
      paymentMethod: 'cash',
      v2: variant !== 'soap-v1',
      requestKey: crypto.randomUUID() as string,
    },
  };
}
