import type { PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import type { CnsFailure } from '#shared/cns/failure.ts';
import type { DoctorCode } from '../core/data/doctor-code.ts';
import type { DoctorData } from '../core/database.ts';
import { sendFullReport } from '../error-reports/error-reports.ts';
import { econnectorTransport } from './econnector/transport.ts';
import type { Transport } from './exchange/exchange.ts';

/** A doctor's way to the CNS. Transports load on first use, because their packages are large. */
export async function transportOf(owner: DoctorData, variant: PidVariant): Promise<Transport> {
  if (variant === 'econnector' || variant === 'saas') return econnectorTransport(owner, variant === 'saas');
  const { soapTransport } = await import('./soap/soap-transport.ts');
  return soapTransport(owner, variant === 'soap-v1' ? 'v1' : 'v2');
}

/** Reports a failed exchange. Its detail stays here: a fault's text can name the patient. */
export function reportFailure(doctor: DoctorCode, type: string, failure: CnsFailure): void {
  const { stage, kind, code, correlationId } = failure;
  const message = `${kind}, ${correlationId ?? 'Unknown correlation ID'}`;
  void sendFullReport({ type, route: stage ?? undefined, code: code ?? undefined, message }, doctor);
}
