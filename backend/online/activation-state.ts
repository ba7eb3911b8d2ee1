import type { DoctorData } from '../core/database.ts';
import type { DoctorCode } from '../core/doctor-code.ts';
import { getConfigDoctorArveloExternalId } from '../core/installation.ts';
import { readSetting } from '../db/settings.ts';

/** The id and code that a doctor entered, while the service waits for the signed agreements. Memory only. */
export const pendingAgendaActivations = new Map<DoctorCode, { doctorId: number; code: string }>();

export const AGENDA_ACTIVATED_AT = 'agendaActivatedAt';

export function agendaActivationOf({ db, doctor }: DoctorData) {
  const isActivated = getConfigDoctorArveloExternalId(doctor) !== null;
  return {
    isActivated,
    activatedAt: isActivated ? readSetting(db, AGENDA_ACTIVATED_AT) : null,
    pending: isActivated ? null : (pendingAgendaActivations.get(doctor) ?? null),
  };
}
