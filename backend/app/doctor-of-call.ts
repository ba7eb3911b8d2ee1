import { DoctorCode } from '../core/data/doctor-code.ts';
import { getIsServer } from '../core/data/installation.ts';
import { refuse } from '../core/refusal.ts';
import { getMultiPorts, isMultiServerPort } from '../network/ports.ts';

/**
 * Returns the doctor of a call: the window's, or another one that the page names by provider code or by server port.
 */
export function resolveDoctorOfCall(own: DoctorCode | null, target: unknown): DoctorCode | null {
  if (target === undefined || target === null || target === '') return own;
  if (typeof target === 'number' && getIsServer() && isMultiServerPort(target)) {
    const served = getMultiPorts().find(({ port }) => port === target);
    return served?.codePrestataire ?? refuse('Database is not initialized');
  }
  return DoctorCode.parse(target) ?? refuse('Invalid doctor code');
}
